import { scanFences } from "./fences.ts";
import { longestFormula } from "./formulas.ts";

/** A longer one is left as it is: nobody sees its end settle. */
const longestParagraph = 20_000;

/**
 * Rewrites the end of a text that is still arriving, so that it looks as the whole text most likely
 * will: a half-written word is bold at once, and not first between two stars.
 */
export function repairStreamingMarkdown(text: string): string {
  if (text === "") return text;
  const fences = scanFences(text);
  const details = openDetails(text);
  if (fences.inOpenFence) return details ? `${text}\n${fences.closer}\n${details}` : text;
  const repaired = fences.trimmedPartialFence ?? repairTail(text, fences.lastClosedFenceEnd);
  return details ? `${repaired}\n\n${details}` : repaired;
}

function repairTail(text: string, start: number): string {
  const head = text.slice(0, start);
  const tail = withoutHalfMark(text.slice(start));
  const math = closeOpenMath(tail);
  if (math.handled) return head + math.text;
  const table = repairTableDelimiter(tail);
  const lastParagraph = /\n[ \t]*\n(?![^]*\n[ \t]*\n)/.exec(table);
  const rest = lastParagraph ? lastParagraph.index + lastParagraph[0].length : 0;
  return head + table.slice(0, rest) + closeOpenEmphasis(table.slice(rest));
}

const halfMark = new RegExp(
  [
    // "Two things:" and "-" would be a heading.
    String.raw`(?:^|\n)[ \t]*(?:[-+*=_>]{1,2}|#{1,6}|\d{1,2}[.)]?)[ \t]*$`,
    // A target without its end would change with each character.
    String.raw`(?:^|\n) {0,3}\[[^\]^\n][^\]\n]*\]:[^\n]*$`,
    String.raw`</?[a-z][a-z\d]{0,11}(?:\s[^<>\n]{0,200})?$`,
  ].join("|"),
  "i",
);

/** The text without a mark at its end of which nobody can tell yet what it begins. */
function withoutHalfMark(text: string): string {
  const nearEnd = text.slice(-400);
  return text.slice(0, text.length - nearEnd.length) + nearEnd.replace(halfMark, "");
}

/** The tags that close what can be folded and is still open. */
function openDetails(text: string): string {
  if (!/<details/i.test(text)) return "";
  let depth = 0;
  for (const [, slash] of text.matchAll(/(?:^|\n) {0,3}<(\/?)details(?:\s[^>]*)?>/gi)) {
    depth = Math.max(0, depth + (slash ? -1 : 1));
  }
  return "</details>".repeat(depth);
}

/** Where the run of backticks closes that stands at `index`; -1 when it doesn't. */
function codeSpanEnd(text: string, index: number, run: string): number {
  let from = index + run.length;
  for (let found = text.indexOf(run, from); found >= 0; found = text.indexOf(run, from)) {
    const isLonger = text[found + run.length] === "`" || text[found - 1] === "`";
    if (!isLonger) return found + run.length;
    from = found + 1;
    while (text[from] === "`") from++;
  }
  return -1;
}

const runAt = (text: string, index: number) => {
  let end = index + 1;
  while (text[end] === text[index]) end++;
  return text.slice(index, end);
};

interface OpenFormula {
  mark: "$$" | "\\[";
  index: number;
}

/** Whether a formula may go on at `index`: only one that begins a line reaches over blank lines. */
const mayGoOn = (text: string, { index: start }: OpenFormula, index: number) =>
  index - start < longestFormula &&
  (!/^\n[ \t]*\n/.test(text.slice(index, index + 80)) ||
    /(?:^|\n) {0,3}$/.test(text.slice(Math.max(0, start - 4), start)));

/** Closes a formula with room of its own, or takes its mark away while nothing follows it. */
function closeOpenMath(text: string): { text: string; handled: boolean } {
  const untouched = { text, handled: false };
  let open: OpenFormula | undefined;
  for (let index = 0; index < text.length; index++) {
    const two = text.slice(index, index + 2);
    if (text[index] === "`") {
      const end = codeSpanEnd(text, index, runAt(text, index));
      if (end < 0) return untouched;
      index = end - 1;
    } else if (text[index] === "\\") {
      if (two === "\\[" && !open) open = { mark: two, index };
      else if (two === "\\]" && open?.mark === "\\[") open = undefined;
      index++;
    } else if (two === "$$" && open?.mark !== "\\[") {
      open = open ? undefined : { mark: two, index };
      index++;
    } else if (text[index] === "\n" && open && !mayGoOn(text, open, index)) {
      open = undefined;
    }
  }
  if (!open) return untouched;
  const isEmpty = text.slice(open.index + 2).trim() === "";
  if (isEmpty) return { text: text.slice(0, open.index), handled: true };
  const closer = open.mark === "$$" ? (text.endsWith("\n") ? "$$" : "\n$$") : "\\]";
  return { text: text + closer, handled: true };
}

/** The cells of a table's row; none for a line that can't be one. */
function cellsOf(line: string): string[] {
  if (!line.includes("|")) return [];
  const row = line
    .trim()
    .replace(/^\|/, "")
    .replace(/(?<!\\)\|$/, "");
  const cells = row.split(/(?<!\\)\|/);
  return cells.length < 2 ? [] : cells;
}

const isDelimiterStart = (line: string) => /^\s*\|[\s|:-]*$/.test(line);

/** Completes the line under the head of a table, so that the table stands before its first row. */
function repairTableDelimiter(text: string): string {
  const lines = text.split("\n");
  const [header, delimiter] = lines.slice(-2);
  if (header === undefined || delimiter === undefined) return text;
  if (!isDelimiterStart(delimiter) || isDelimiterStart(header)) return text;

  const { length } = cellsOf(header);
  const cells = delimiter.trim().replace(/^\|/, "").replace(/\|$/, "").split("|");
  const isComplete = cells.length === length && cells.every((cell) => /^\s*:?-+:?\s*$/.test(cell));
  if (length === 0 || isComplete) return text;
  const row = `| ${Array.from({ length }, () => "---").join(" | ")} |`;
  return [...lines.slice(0, -1), row].join("\n");
}

/** A link or picture of which the end is missing: its words stay, a picture goes. */
const withoutHalfLink = (text: string) =>
  text
    .replace(/!\[[^\]\n]*\]\([^)\n]*$/, "")
    .replace(/!\[[^\]\n]*$/, "")
    .replace(/(?<!!)\[([^^\]\n][^\]\n]*)\]\([^)\n]*$/, "$1");

interface Marker {
  kind: string;
  index: number;
}

/** Closes what is open at the end of a paragraph: emphasis, code, small formulas. */
function closeOpenEmphasis(paragraph: string): string {
  if (paragraph.length > longestParagraph) return paragraph;
  const text = withoutHalfLink(paragraph);
  const open: Marker[] = [];
  /** Closes what began at `index`, or cuts it off when nothing follows. */
  const finish = (index: number, opener: string, closer: string) =>
    text.slice(index + opener.length).trim() ? text + closer : text.slice(0, index);

  let index = 0;
  while (index < text.length) {
    const character = text.charAt(index);
    if (character === "\\") {
      if (text[index + 1] === "(") {
        const [end, lineEnd] = [text.indexOf("\\)", index), text.indexOf("\n", index)];
        if (end < 0 && lineEnd < 0) return finish(index, "\\(", "\\)");
        if (end >= 0 && (lineEnd < 0 || end < lineEnd)) index = end;
      }
      index += 2;
    } else if (character === "`") {
      const run = runAt(text, index);
      const end = codeSpanEnd(text, index, run);
      if (end < 0) return finish(index, run, run);
      index = end;
    } else if (character === "[") {
      index = linkEnd(text, index);
    } else if (character === "*" || character === "~" || character === "=") {
      const run = runAt(text, index);
      if (isMarker(text, index, run)) turnMarker(open, text, { kind: run, index });
      index += run.length;
    } else {
      index++;
    }
  }
  return withClosers(text, open);
}

function linkEnd(text: string, index: number): number {
  const label = text.indexOf("]", index);
  const end = label > 0 && text[label + 1] === "(" ? text.indexOf(")", label) : -1;
  return end < 0 ? index + 1 : end + 1;
}

function isMarker(text: string, index: number, run: string): boolean {
  if (!run.startsWith("*")) return run.length === 2;
  const lineStart = text.lastIndexOf("\n", index - 1) + 1;
  const isBullet =
    run === "*" &&
    /^ {0,3}$/.test(text.slice(lineStart, index)) &&
    /[ \t]/.test(text.charAt(index + 1));
  return run.length <= 3 && !isBullet;
}

/** A run closes the last one of its kind, or else opens. */
function turnMarker(open: Marker[], text: string, marker: Marker): void {
  const follows = /\S/.test(text.charAt(marker.index - 1));
  const opener = follows ? open.findLastIndex(({ kind }) => kind === marker.kind) : -1;
  if (opener >= 0) open.splice(opener, 1);
  else if (!/\s/.test(text.charAt(marker.index + marker.kind.length))) open.push(marker);
}

function withClosers(paragraph: string, open: Marker[]): string {
  let text = paragraph;
  for (let last = open.at(-1); last; last = open.at(-1)) {
    if (text.slice(last.index + last.kind.length).trim()) break;
    text = text.slice(0, last.index);
    open.pop();
  }
  const words = text.trimEnd();
  const closers = open.map(({ kind }) => kind).toReversed();
  return words + closers.join("") + text.slice(words.length);
}
