import { settleFences } from "./fences.ts";
import type { FencedLine } from "./fences.ts";
import { longestFormula } from "./formulas.ts";
import { lexMarkdown } from "./lexer.ts";
import type { LinkDefinitions } from "./lexer.ts";
import { longestDetails } from "./own-blocks.ts";
import { repairStreamingMarkdown } from "./streaming-repair.ts";
import { childBlocks } from "./tokens.ts";
import type { MarkdownToken, TableToken } from "./tokens.ts";

/** A block with what is needed to go on from it when the text has grown. */
interface ReadBlock {
  token: MarkdownToken;
  /** Where it begins in the text. */
  start: number;
  /** The text can be read from here as if nothing stood before. */
  isBorder: boolean;
  /** How far behind its beginning it can still become another one, as what is open closes. */
  reach: number;
  /** The targets of links that it defines. */
  definitions?: LinkDefinitions | undefined;
}

export interface ReadText {
  text: string;
  blocks: readonly ReadBlock[];
  definitions: LinkDefinitions;
}

export const emptyText: ReadText = { text: "", blocks: [], definitions: {} };

/** How much two texts have in common at their beginning. */
export function commonStart(one: string, other: string): number {
  // Many times as fast as `startsWith`.
  if (other.slice(0, one.length) === one) return one.length;
  let [same, end] = [0, Math.min(one.length, other.length)];
  while (same < end) {
    const middle = Math.ceil((same + end) / 2);
    if (one.slice(same, middle) === other.slice(same, middle)) same = middle;
    else end = middle - 1;
  }
  return same;
}

/** What follows can change this many blocks before it: a list that goes on, a line under a title. */
const openBlocks = 3;

/** How many blocks stay as they are, whatever comes behind the part that both texts share. */
function settledBlocks({ blocks }: ReadText, shared: number): number {
  let count = blocks.findLastIndex(({ start }) => start < shared);
  for (let open = 0; count > 0 && open < openBlocks; count--) {
    if (blocks[count]?.token.type !== "space") open++;
  }
  const unclosed = blocks.findIndex(({ reach, start }) => reach > shared - start);
  if (unclosed >= 0) count = Math.min(count, unclosed);
  while (count > 0 && !blocks[count]?.isBorder) count--;
  return Math.max(0, count);
}

/**
 * Reads a text with the help of an earlier one, of which it shares the beginning: what stands before
 * its open end isn't read again.
 */
export function readText(
  text: string,
  streaming: boolean,
  before = emptyText,
  shared = commonStart(before.text, text),
): ReadText {
  const settled = settledBlocks(before, shared);
  const kept = before.blocks.slice(0, settled);
  const start = before.blocks[settled]?.start ?? 0;
  const fenced = settleFences(text.slice(start));
  const keptDefinitions = definitionsIn(kept);
  const tokens = lexSafely(
    streaming ? repairStreamingMarkdown(fenced.text) : fenced.text,
    keptDefinitions,
  );
  const open = readBlocks(tokens, { start, lines: fenced.lines });

  const definitions = { ...definitionsIn(open), ...keptDefinitions };
  const changed = changedLabels(before.definitions, definitions);
  const isUnchanged = changed.length === 0;
  return {
    text,
    definitions,
    blocks: [
      ...(isUnchanged ? kept : withDefinitions(kept, changed, definitions)),
      ...open.map((block, index) => {
        const older = isUnchanged ? before.blocks[settled + index]?.token : undefined;
        return { ...block, token: keepUnchanged(older, block.token) };
      }),
    ],
  };
}

/** A text that no rule fits is shown as it stands. */
function lexSafely(text: string, definitions: LinkDefinitions): MarkdownToken[] {
  try {
    return lexMarkdown(text, definitions);
  } catch {
    const tokens: MarkdownToken[] = [{ type: "text", raw: text, text }];
    return [{ type: "paragraph", raw: text, text, tokens }];
  }
}

interface Opening {
  start: number;
  lines: readonly FencedLine[];
}

function readBlocks(tokens: readonly MarkdownToken[], { start, lines }: Opening) {
  let [index, line] = [0, 0];
  return tokens.map((token, position): ReadBlock => {
    while ((lines[line + 1]?.start ?? Infinity) <= index) line++;
    const { start: lineStart = 0, givenStart = 0, isFree = false } = lines[line] ?? {};
    const previous = tokens[position - 1];
    const block = {
      token,
      start: start + givenStart + index - lineStart,
      isBorder: isFree && index === lineStart && (!previous || isEnded(previous)),
      reach: reachOf(token),
      definitions: definitionsOf(token),
    };
    index += token.raw.length;
    return block;
  });
}

/** Whether nothing that follows can go on with a block, or be read otherwise because of it. */
const isEnded = ({ type, raw }: MarkdownToken) =>
  ["space", "heading", "hr", "def"].includes(type) || /\n[ \t]*\n$/.test(raw);

const opening = /(?:^|\n) {0,3}(?:\$\$|\\\[|(<details))/i;

function reachOf({ type, raw }: MarkdownToken): number {
  if (!["paragraph", "heading", "table", "html"].includes(type)) return 0;
  const opened = opening.exec(raw);
  if (!opened) return 0;
  return raw.length + (opened[1] ? longestDetails : longestFormula);
}

function definitionsOf(token: MarkdownToken): LinkDefinitions | undefined {
  if (token.type === "def") return { [token.tag]: { href: token.href, title: token.title } };
  const inside = childBlocks(token).map((child) => ({ definitions: definitionsOf(child) }));
  return inside.some(({ definitions }) => definitions) ? definitionsIn(inside) : undefined;
}

/** Of two targets for one label the first holds. */
function definitionsIn(parts: readonly Pick<ReadBlock, "definitions">[]): LinkDefinitions {
  const all: LinkDefinitions = {};
  for (const { definitions } of parts.toReversed()) Object.assign(all, definitions);
  return all;
}

const changedLabels = (before: LinkDefinitions, after: LinkDefinitions): string[] =>
  before === after
    ? []
    : [...new Set([...Object.keys(before), ...Object.keys(after)])].filter(
        (label) => before[label]?.href !== after[label]?.href,
      );

/** What may name the target of a link. */
const bracketed = /\[((?:\\.|[^[\]\\])+)\]/g;

/** The blocks, with those read again that name one of the labels. */
function withDefinitions(
  blocks: readonly ReadBlock[],
  labels: readonly string[],
  definitions: LinkDefinitions,
): ReadBlock[] {
  const changed = new Set(labels);
  return blocks.map((block) => {
    const raw = block.token.raw.toLowerCase().replace(/\s+/g, " ");
    const named = Array.from(raw.matchAll(bracketed), ([, label = ""]) => label);
    if (!named.some((label) => changed.has(label))) return block;
    // Each reading begins with a copy of the targets: thousands for each of thousands of blocks take long.
    const own: LinkDefinitions = {};
    for (const label of named) {
      const definition = Object.hasOwn(definitions, label) && definitions[label];
      if (definition) own[label] = definition;
    }
    const [token, ...others] = lexSafely(block.token.raw, own);
    const isAlike = token?.type === block.token.type && others.length === 0;
    return isAlike ? { ...block, token } : block;
  });
}

interface Written {
  raw: string;
  text?: string;
}

const isSame = (one: Written, other: Written) => one.raw === other.raw && one.text === other.text;

/** The older token where it says the same, or the newer one with the older parts that it has. */
function keepUnchanged(older: MarkdownToken | undefined, newer: MarkdownToken): MarkdownToken {
  if (older?.type !== newer.type) return newer;
  if (isSame(older, newer)) return older;
  if (older.type === "list" && newer.type === "list") {
    const items = newer.items.map((item, index) => {
      const known = older.items[index];
      return known && isSame(known, item) && known.loose === item.loose ? known : item;
    });
    return { ...newer, items };
  }
  if (older.type === "table" && newer.type === "table") return keepRows(older, newer);
  return newer;
}

type Row = TableToken["header"];

/** A header is there before the line that tells how its columns are aligned. */
const isSameCell = (one: Row[number], other: Row[number] | undefined) =>
  one.text === other?.text && one.align === other.align;

const keepRow = (known: Row | undefined, row: Row): Row =>
  known?.length === row.length && row.every((cell, index) => isSameCell(cell, known[index]))
    ? known
    : row;

const keepRows = (older: TableToken, newer: TableToken): TableToken => ({
  ...newer,
  header: keepRow(older.header, newer.header),
  rows: newer.rows.map((row, index) => keepRow(older.rows[index], row)),
});
