import { toolBillingLabels } from "@zundra/protocol/agents";
import { readSourceLine, sourceCollector } from "./source-collector.ts";
import type { Source } from "./source-collector.ts";

export interface SplitAnswer {
  /** The answer without the list of its sources. */
  body: string;
  sources: readonly Source[];
}

const payers = [
  toolBillingLabels["google-api"],
  toolBillingLabels["zundra-credits"],
  toolBillingLabels["google-subscription"],
  toolBillingLabels["codex-account"],
].join("|");
const paidTools =
  "(?:mcp__?zundra_(?:tools|media)__?)?" +
  "(?:generate_image|edit_image|image_gen|render_chart|render_dashboard)";
const inside = "[^()（）\\n]";
/** "(generate_image, Google API)": who paid is told where the picture is. */
const billingNote = new RegExp(
  String.raw`(?<![ \t])[ \t]*[(（](?:${inside}{0,80}?${paidTools}${inside}{0,40}?|` +
    String.raw`${inside}*?(?:Source|来源)\s*[:：]\s*)(?:${payers})${inside}*[)）]`,
  "gi",
);
const mayHoldNote = new RegExp(payers, "i");

const withoutBillingNotes = (text: string) =>
  mayHoldNote.test(text) ? text.replace(billingNote, "") : text;

const opened = /(?<![ \t])[ \t]*[(（]([^()（）\n]{0,80})$/;

/** Where a note begins that is still arriving, or else the end. */
function noteStart(text: string): number {
  const found = opened.exec(text.slice(-100));
  const words = found?.[1] ?? "";
  const isNote = found && ("Source: ".startsWith(words) || words.startsWith("Source: "));
  return isNote ? text.length - found[0].length : text.length;
}

/** A part of an answer that nothing which follows can change. */
interface SettledPart {
  given: string;
  clean: string;
}

const nothing: SettledPart = { given: "", clean: "" };

/** Of the answers that were read last: a growing one isn't searched from its beginning each time. */
let settled: readonly SettledPart[] = [];
const mostSettled = 4;
/** So much stays open: longer than any note. */
const openLength = 600;

/**
 * An answer and the pages that it names in a list at its end. While it grows, the beginning of such a
 * list is held back, so that nothing shows that is taken away again.
 */
export function splitSourcesSection(text: string, streaming = false): SplitAnswer {
  const before = settled.find(({ given }) => text.slice(0, given.length) === given) ?? nothing;
  const open = text.slice(before.given.length);
  const noted = withoutBillingNotes(open);
  const rest = streaming ? noted.slice(0, noteStart(noted)) : noted;
  const section = sectionIn(rest, streaming);
  if (section) {
    const body = before.clean + rest.slice(0, section.start);
    return { body: body.trimEnd(), sources: section.sources };
  }
  settle(before, open);
  const isUnchanged = rest === open && before.clean === before.given;
  return { body: isUnchanged ? text : before.clean + rest, sources: [] };
}

function settle(before: SettledPart, open: string): void {
  const end = open.lastIndexOf("\n\n", open.length - openLength);
  if (end <= 0) return;
  const list = sectionIn(open.slice(0, end), true);
  const passed = open.slice(0, list?.start ?? end);
  if (passed === "") return;
  const part = {
    given: before.given + passed,
    clean: before.clean + withoutBillingNotes(passed),
  };
  settled = [part, ...settled.filter((other) => other !== before)].slice(0, mostSettled);
}

/** The word alone on its line, or on the last line with a source behind it. */
const heading = /(?:^|\n)(?:\*\*Sources:?\*\*:?|Sources:)[ \t]*(?:\n|$|(?=\S[^\n]*\s*$))/gi;

interface Section {
  start: number;
  sources: readonly Source[];
}

/** The list of sources at the end of a text. A list with anything else in it is part of the text. */
function sectionIn(text: string, streaming: boolean): Section | undefined {
  const lastLine = streaming ? text.lastIndexOf("\n") + 1 : text.length;
  for (const { 0: mark, index } of text.matchAll(heading)) {
    const { sources, addSource } = sourceCollector();
    let isList = true;
    for (let at = index + mark.length; isList && at < text.length;) {
      const next = text.indexOf("\n", at);
      const end = next < 0 ? text.length : next;
      const line = text.slice(at, end);
      isList =
        line.trim() === "" ||
        readSourceLine(line, addSource) ||
        (at >= lastLine && mayBecomeSource.test(line));
      at = end + 1;
    }
    if (isList && (sources.length > 0 || streaming)) return { start: index, sources };
  }
  const begun = streaming ? headingStart.exec(text) : null;
  return begun ? { start: begun.index, sources: [] } : undefined;
}

const headingStart = /(?:^|\n)\*\*S(?:o(?:u(?:r(?:ces?)?)?)?)?$/;

/** "- [Tid", as long as the rest is still to come. */
const mayBecomeSource = /^\s*(?:[-*•]|\d+\.?|\[)[^\n]{0,400}$/;
