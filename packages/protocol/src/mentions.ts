import { maxReferencedLine } from "./context-references.ts";

/** What a mention can't directly follow: "a@b" is a mail address and "path/@x" a path. */
const forbiddenBefore = /[A-Za-z0-9_/@\\]/;
const categories = "files|folders|projects?|devices?|chats?|conversation|mates?|assistants?";
const mentionAtEnd = new RegExp(
  String.raw`(?<!${forbiddenBefore.source})@` +
    String.raw`("[^"\\]*(?:\\[^][^"\\]*)*|(?:${categories}):[^\r\n@]*|[^\s@]*)$`,
);
const simpleMentionAtEnd = new RegExp(String.raw`(?<!${forbiddenBefore.source})@([^\r\n@]*)$`);

export interface MentionMatch {
  /** Where the "@" stands. */
  start: number;
  /** What follows it, as typed. */
  raw: string;
  query: string;
}

/**
 * The mention that is being typed at the end of `text`. A simple one may hold blanks; otherwise
 * they end it unless it is quoted or begins with a category such as "files:".
 */
export function parseMentionAtCaret(
  text: string,
  { simple = false }: { simple?: boolean } = {},
): MentionMatch | null {
  const raw = (simple ? simpleMentionAtEnd : mentionAtEnd).exec(text)?.[1];
  if (raw === undefined) return null;
  const isQuoted = !simple && raw.startsWith('"');
  const query = isQuoted ? raw.slice(1).replace(/\\(["\\])/g, "$1") : raw;
  return { start: text.length - raw.length - 1, raw, query };
}

export function formatMention(name: string): string {
  return `@${/[\s"\\]/.test(name) ? JSON.stringify(name) : name}`;
}

const mentionEnd = /^[\s()[\],.;!?，。；！？、：（）【】「」『』“”《》]$/;

/**
 * Whether the text from `start` to `end` stands for itself, not as a part of a longer word or
 * address.
 */
export function isMentionBoundary(text: string, start: number, end: number): boolean {
  if (start > 0 && forbiddenBefore.test(text.charAt(start - 1))) return false;
  const isQuoted = end - start >= 3 && text[start + 1] === '"' && text[end - 1] === '"';
  return end >= text.length || isQuoted || mentionEnd.test(text.charAt(end));
}

export function textMentions(text: string, token: string): boolean {
  if (token === "") return false;
  for (let start = text.indexOf(token); start >= 0;) {
    const end = start + token.length;
    if (isMentionBoundary(text, start, end)) return true;
    start = text.indexOf(token, end);
  }
  return false;
}

export interface LineQuery {
  query: string;
  startLine?: number;
  endLine?: number;
}

/** Splits "app.txt#L10-L20" into the file and its lines; anything else stays whole. */
export function parseLineQuery(query: string): LineQuery {
  const mark = query.lastIndexOf("#L");
  const lines = mark >= 0 && /^#L([1-9]\d*)(?:-L?([1-9]\d*))?$/.exec(query.slice(mark));
  if (!lines) return { query };
  const startLine = Number(lines[1]);
  const endLine = Number(lines[2] ?? lines[1]);
  const isRange = startLine <= endLine && endLine <= maxReferencedLine;
  return isRange ? { query: query.slice(0, mark), startLine, endLine } : { query };
}

/** What is looked for may be named before a colon, as in "files:plan". In lower case. */
export function splitCategory(text: string): { category?: string; query: string } {
  const words = /^(files|folders|skills|chats?|conversation|agents?):/i.exec(text);
  if (!words) return { query: text.trim() };
  return { category: words[1]?.toLowerCase() ?? "", query: text.slice(words[0].length).trim() };
}

/** One form for all ways to write a name: "ü" can be one character or two, and "ß" is typed as "ss". */
const folded = (text: string) => text.normalize().toLocaleLowerCase().replaceAll("ß", "ss");

/** How well a path answers what was typed: lower is better, `Infinity` is no match. */
export function rankPathMatch(path: string, query: string): number {
  const shown = folded(path);
  const wanted = folded(query);
  if (wanted === "") return shown.includes("/") ? 20 + shown.split("/").length : 0;

  const end = shown.endsWith("/") ? shown.length - 1 : shown.length;
  const name = shown.slice(shown.lastIndexOf("/", end - 1) + 1, end);
  if (name === wanted) return 0;
  if (name.startsWith(wanted)) return 1;
  if (name.includes(wanted)) return 2;
  if (shown.includes(wanted)) return 3;
  // Scattered letters are found in nearly every long path, and mean something only in a name.
  const text = wanted.includes("/") ? shown : name;
  return 10 + spread(text, wanted) / Math.max(text.length, 1);
}

/**
 * How many other characters lie between those of `wanted` in `text`, less one; `Infinity` when one
 * is missing.
 */
function spread(text: string, wanted: string): number {
  let first = -1;
  let last = -1;
  for (const character of wanted.split("")) {
    last = text.indexOf(character, last + 1);
    if (last < 0) return Infinity;
    if (first < 0) first = last;
  }
  return last - first - wanted.length;
}
