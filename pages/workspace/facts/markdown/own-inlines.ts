import { inlineFormula } from "./formulas.ts";
import type { FootnoteRefToken, MarkdownToken, ShortToken } from "./tokens.ts";

export interface InlineSource {
  source: string;
  /** What stands before it, as it was written. */
  before: string;
  lexInline: (text: string) => MarkdownToken[];
}

type ReadInline = (at: InlineSource) => MarkdownToken | undefined;

/** The footnote's label as it is compared. */
export const footnoteLabelKey = (label: string): string =>
  label.trim().toLowerCase().replace(/\s+/g, " ");

function footnoteRef({ source }: InlineSource): FootnoteRefToken | undefined {
  const found = /^\[\^([^\s\]]+)\](?![:(])/.exec(source);
  if (!found?.[1]) return undefined;
  const [raw, label] = found;
  return { type: "footnoteRef", raw, identifier: footnoteLabelKey(label), label };
}

const marked: ReadInline = ({ source, before, lexInline }) => {
  if (before.endsWith("=") || source.startsWith("===")) return undefined;
  const found = /^==(?=\S)([^\n]{0,400}?\S)==(?!=)/.exec(source);
  if (!found?.[1] || /^=+$/.test(found[1])) return undefined;
  const [raw, text] = found;
  return { type: "markInline", raw, text, tokens: lexInline(text) };
};

const key: ReadInline = ({ source }) => short("kbdInline", /^<kbd>([^<\n]{1,40})<\/kbd>/i, source);

/** Only behind a letter, a digit or a bracket: elsewhere it is just a sign. */
const raised: ReadInline = ({ source, before }) =>
  /[a-z\d)\]}]$/i.test(before)
    ? short("supInline", /^\^([a-z\d+\-(),./]{1,12})\^(?!\^)/i, source)
    : undefined;

const lowered: ReadInline = ({ source, before }) =>
  /[a-z)\]}]$/i.test(before)
    ? short("subInline", /^~([\dijknmxy+\-(),]{1,8})~(?![~\d°])/, source)
    : undefined;

function short(type: ShortToken["type"], pattern: RegExp, source: string): ShortToken | undefined {
  const found = pattern.exec(source);
  const text = found?.[1]?.trim();
  return found && text ? { type, raw: found[0], text } : undefined;
}

const formula: ReadInline = ({ source }) => inlineFormula(source);

/** A line drawn with signs: to look for pairs among them would take long. */
const line: ReadInline = ({ source }) => {
  const raw = /^(?:\*{9,}|_{9,}|`{9,})/.exec(source)?.[0];
  return raw ? { type: "text", raw, text: raw } : undefined;
};

const byFirstCharacter: Readonly<Record<string, ReadInline>> = {
  $: formula,
  "\\": formula,
  "*": line,
  _: line,
  "`": line,
  "[": footnoteRef,
  "=": marked,
  "<": key,
  "^": raised,
  "~": lowered,
};

/** What we read in a line beyond the usual. */
export const readOwnInline: ReadInline = (at) => byFirstCharacter[at.source.charAt(0)]?.(at);

/** Beyond this many characters a text is read on in a further piece. */
const longestStep = 512;
const nextSign = /[$=^\\<![`*~]/g;

/** Where text ends before what may be ours; the search is short, since it is made again and again. */
export function ownInlineStart(source: string): number | undefined {
  const near = source.slice(0, longestStep);
  const found = near.search(nextSign);
  if (found >= 0) return found;
  return source.length > longestStep ? longestStep : undefined;
}
