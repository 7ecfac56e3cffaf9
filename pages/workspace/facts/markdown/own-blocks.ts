import { blockFormula } from "./formulas.ts";
import { footnoteLabelKey } from "./own-inlines.ts";
import type { DetailsToken, FootnoteDefToken, MarkdownToken, OwnToken } from "./tokens.ts";

export interface BlockSource {
  source: string;
  lexInline: (text: string) => MarkdownToken[];
  lexBlocks: (text: string) => MarkdownToken[];
}

const openAttribute = String.raw`(?:\s+(open)(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+))?)?`;
const detailsStart = new RegExp(
  String.raw`^ {0,3}<details${openAttribute}\s*>\s*<summary>([^]*?)</summary>`,
  "i",
);
const detailsTag = /<(\/?)details(?:\s[^>]*)?>/gi;

/** An element that stays open beyond this is none. */
export const longestDetails = 50_000;

/** Where the element closes that is open at `from`, and how long its closing tag is. */
function detailsEnd(source: string, from: number): { index: number; length: number } | undefined {
  detailsTag.lastIndex = from;
  let depth = 1;
  for (let tag = detailsTag.exec(source); tag; tag = detailsTag.exec(source)) {
    depth += tag[1] ? -1 : 1;
    if (depth === 0) return { index: tag.index, length: tag[0].length };
  }
  return undefined;
}

function details({ source, lexInline, lexBlocks }: BlockSource): DetailsToken | undefined {
  const start = detailsStart.exec(source);
  if (!start) return undefined;
  const [opening, open, summary = ""] = start;
  const end = detailsEnd(source.slice(0, longestDetails), opening.length);
  if (!end) return undefined;

  const closed = end.index + end.length;
  const rest = /^[ \t\n]*/.exec(source.slice(closed))?.[0] ?? "";
  const body = source.slice(opening.length, end.index).replace(/^\n/, "").trimEnd();
  return {
    type: "detailsBlock",
    raw: source.slice(0, closed) + rest,
    open: open !== undefined,
    summaryTokens: lexInline(summary.trim()),
    bodyTokens: body ? lexBlocks(body) : [],
  };
}

const indented = String.raw`(?: {2,}|\t)[^\n]*\S[^\n]*`;
const footnotePattern = new RegExp(
  String.raw`^ {0,3}\[\^([^\]\n]+)\]:[ \t]*([^\n]*(?:\n(?:[ \t]*\n)*${indented})*)(?:\n|$)`,
);

function footnoteDef({ source, lexBlocks }: BlockSource): FootnoteDefToken | undefined {
  const found = footnotePattern.exec(source);
  const label = found?.[1]?.trim();
  if (!found || !label) return undefined;
  const body = (found[2] ?? "").replace(/\n(?: {1,4}|\t)/g, "\n").trim();
  return {
    type: "footnoteDef",
    raw: found[0],
    identifier: footnoteLabelKey(label),
    label,
    bodyTokens: body ? lexBlocks(body) : [],
  };
}

const blockStart = / {0,3}(?:(\$\$|\\\[)|(<details)|\[\^)/iy;

/** What we read as blocks beyond the usual. */
export function readOwnBlock(at: BlockSource): OwnToken | undefined {
  blockStart.lastIndex = 0;
  const start = blockStart.exec(at.source);
  if (!start) return undefined;
  if (start[1]) return blockFormula(at.source);
  return start[2] ? details(at) : footnoteDef(at);
}

const startInParagraph = /\n(?:[ \t]*(?:\n|$)|( {0,3}(?:\$\$|\\\[|<details|\[\^[^\]\n]+\]:)))/i;

/** Where a paragraph may give way to a block of ours; it never reaches beyond a blank line. */
export function ownBlockStart(source: string): number | undefined {
  const found = startInParagraph.exec(source);
  return found?.[1] === undefined ? undefined : found.index + 1;
}
