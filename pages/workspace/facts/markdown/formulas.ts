import type { MathToken } from "./tokens.ts";

type Opener = keyof typeof closers;

const closers = { $$: "$$", "\\[": "\\]", $: "$", "\\(": "\\)" } as const;

/** Longer ones are prose between two signs of a currency, and make reading slow. */
export const longestFormula = 20_000;
const longestInline = 1_000;

const isEscaped = (text: string, index: number) => {
  let start = index;
  while (text[start - 1] === "\\") start--;
  return (index - start) % 2 === 1;
};

/** Where the next closing mark stands that is no character of the formula. */
function closerAfter(source: string, opener: Opener): number {
  const closer = closers[opener];
  let index = source.indexOf(closer, opener.length);
  while (index >= 0 && isEscaped(source, index)) index = source.indexOf(closer, index + 1);
  return index;
}

function readFormula(source: string, opener: Opener, limit: number) {
  const near = source.slice(0, limit);
  const end = closerAfter(near, opener);
  const text = near.slice(opener.length, end);
  if (end < 0 || text.trim() === "") return undefined;
  return { raw: near.slice(0, end + opener.length), text };
}

/** A formula that begins a line and has room of its own. */
export function blockFormula(source: string): MathToken | undefined {
  const [start = "", opener] = /^ {0,3}(\$\$|\\\[)/.exec(source) ?? [];
  if (!opener) return undefined;
  const indent = start.slice(0, -2);
  const formula = readFormula(source.slice(indent.length), opener as Opener, longestFormula);
  return (
    formula && { type: "mathBlock", raw: indent + formula.raw, text: formula.text, display: true }
  );
}

/** A formula in a line of text; one with the marks of display keeps them there, too. */
export function inlineFormula(source: string): MathToken | undefined {
  const opener = /^(?:\$\$?|\\[([])/.exec(source)?.[0] as Opener | undefined;
  if (opener === "$$" || opener === "\\[") {
    const formula = readFormula(source, opener, longestFormula);
    return formula && { type: "mathBlock", ...formula, display: true };
  }
  const formula = opener && readFormula(source, opener, longestInline);
  if (!formula || formula.text.includes("\n")) return undefined;
  // "$5 and $6": what begins or ends with a blank is no formula, and a price ends none.
  const isPrice = /^\s|\s$/.test(formula.text) || /\d/.test(source.charAt(formula.raw.length));
  return opener === "$" && isPrice ? undefined : { type: "mathInline", ...formula, display: false };
}
