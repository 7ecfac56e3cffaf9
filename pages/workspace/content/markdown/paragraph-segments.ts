import { childTokens } from "../../facts/markdown/tokens.ts";
import type { MarkdownToken } from "../../facts/markdown/tokens.ts";

/** A part of a paragraph; one that is kept together doesn't break across lines. */
export interface ParagraphSegment {
  tokens: readonly MarkdownToken[];
  keepTogether: boolean;
}

const plainTypes = ["text", "strong", "em", "del", "markInline"];
const characterReference = /&(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);/i;

type PlainToken = Extract<MarkdownToken, { text: string }>;

function isPlain(token: MarkdownToken | undefined): token is PlainToken {
  if (!token || !plainTypes.includes(token.type)) return false;
  const children = childrenOf(token);
  return children.length > 0
    ? children.every(isPlain)
    : "text" in token && !characterReference.test(token.text);
}

const childrenOf = (token: MarkdownToken) =>
  "tokens" in token && token.tokens ? childTokens(token.tokens) : [];

const textOf = (token: MarkdownToken): string => {
  const children = childrenOf(token);
  if (children.length > 0) return children.map(textOf).join("");
  return "text" in token ? token.text : "";
};

/** Cuts plain tokens in two at a place in their text. */
function splitTokens(
  tokens: readonly MarkdownToken[],
  index: number,
): [MarkdownToken[], MarkdownToken[]] {
  const [before, after]: [MarkdownToken[], MarkdownToken[]] = [[], []];
  let left = index;
  for (const token of tokens) {
    const { length } = textOf(token);
    if (left >= length) before.push(token);
    else if (left <= 0) after.push(token);
    else {
      const [first, second] = splitToken(token, left);
      before.push(first);
      after.push(second);
    }
    left -= length;
  }
  return [before, after];
}

function splitToken(token: MarkdownToken, index: number): [MarkdownToken, MarkdownToken] {
  const text = textOf(token);
  const halves = [text.slice(0, index), text.slice(index)] as const;
  const children = childrenOf(token);
  if (children.length === 0) {
    return [
      { ...token, raw: halves[0], text: halves[0] } as MarkdownToken,
      { ...token, raw: halves[1], text: halves[1] } as MarkdownToken,
    ];
  }
  const [first, second] = splitTokens(children, index);
  return [
    { ...token, text: halves[0], tokens: first } as MarkdownToken,
    { ...token, text: halves[1], tokens: second } as MarkdownToken,
  ];
}

const longestWord = 16;
const lastWord = new RegExp(
  String.raw`[^\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+$`,
  "u",
);
const closingSigns = /^[\p{Pe}\p{Pf}，。、；：！？’”.,!?;:،؛؟।॥]+/u;

/** Made when a text first needs it: that takes several milliseconds, also of the page's start. */
let graphemes: Intl.Segmenter | undefined;

function graphemesOf(text: string): string[] {
  graphemes ??= new Intl.Segmenter();
  return Array.from(graphemes.segment(text), ({ segment }) => segment);
}

/** Where the last word begins that a badge stays with, or the last character of a long one. */
function wordStart(text: string): number {
  const word = lastWord.exec(text)?.[0].length ?? 0;
  if (word > 0 && word <= longestWord) return text.length - word;
  const words = text.trimEnd();
  return words.length - (graphemesOf(words.slice(-32)).at(-1)?.length ?? 0);
}

const cjk = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]`;
const cjkEnd = new RegExp(`${cjk}{4}$`, "u");
const lastClause = /(?:^|[，、。；：！？])([^\p{P}\s]{3,6}[。！？]?)$/u;

/** Where the last characters of a Chinese or Japanese paragraph begin, so that none stands alone. */
function tailStart(text: string): number | undefined {
  const near = text.slice(-64);
  if (!cjkEnd.test(near)) return undefined;
  const characters = graphemesOf(near);
  if (characters.length <= 4) return undefined;
  const clause = lastClause.exec(near)?.[1];
  if (clause && graphemesOf(clause).length <= 6) return text.length - clause.length;
  return text.length - characters.slice(-4).join("").length;
}

/** The plain tokens at the end of a list, and what stands before them. */
function plainTail(tokens: readonly MarkdownToken[]): [MarkdownToken[], MarkdownToken[]] {
  const start = tokens.findLastIndex((token) => !isPlain(token)) + 1;
  return [tokens.slice(0, start), tokens.slice(start)];
}

const mostGlued = 4;

/**
 * Cuts a paragraph where lines mustn't break: before a badge that belongs to the word before it, and
 * with `glueTail` before the last characters of a Chinese or Japanese one.
 */
export function groupParagraphTokens(
  given: readonly MarkdownToken[],
  isGlued: (token: MarkdownToken) => boolean,
  glueTail = false,
): ParagraphSegment[] {
  const segments: ParagraphSegment[] = [];
  const add = (tokens: readonly MarkdownToken[], keepTogether: boolean) => {
    if (tokens.length > 0) segments.push({ tokens, keepTogether });
  };

  const rest = [...given];
  let open: MarkdownToken[] = [];
  for (let token = rest.shift(); token; token = rest.shift()) {
    if (!isGlued(token)) {
      open.push(token);
      continue;
    }
    const [before, tail] = plainTail(open);
    const [free, word] = splitTokens(tail, wordStart(tail.map(textOf).join("")));
    const glued = [token];
    while (glued.length < mostGlued && rest[0] && isGlued(rest[0])) glued.push(rest.shift()!);
    add([...before, ...free], false);
    add([...word, ...glued, ...takeClosingSigns(rest)], true);
    open = [];
  }

  const [before, tail] = plainTail(open);
  const text = tail.map(textOf).join("");
  const start = glueTail ? tailStart(text) : undefined;
  const [free, last] = splitTokens(tail, start ?? text.length);
  add([...before, ...free], false);
  add(last, true);
  return segments;
}

/** What closes a sentence stays with the badge before it. */
function takeClosingSigns(rest: MarkdownToken[]): MarkdownToken[] {
  const [next] = rest;
  if (next?.type !== "text" || childrenOf(next).length > 0) return [];
  const signs = closingSigns.exec(next.text)?.[0];
  if (!signs) return [];
  const [first, second] = splitToken(next, signs.length);
  rest.splice(0, 1, ...(textOf(second) ? [second] : []));
  return [first];
}
