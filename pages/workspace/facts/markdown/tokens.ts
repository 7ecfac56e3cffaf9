import type { MarkedToken, Token, Tokens } from "marked";

interface BlockMath {
  type: "mathBlock";
  raw: string;
  /** The formula without its marks. */
  text: string;
  display: true;
}

interface InlineMath {
  type: "mathInline";
  raw: string;
  text: string;
  display: false;
}

export type MathToken = BlockMath | InlineMath;

export interface DetailsToken {
  type: "detailsBlock";
  raw: string;
  open: boolean;
  summaryTokens: MarkdownToken[];
  bodyTokens: MarkdownToken[];
}

export interface FootnoteDefToken {
  type: "footnoteDef";
  raw: string;
  /** The label as it is compared: lower case, single blanks. */
  identifier: string;
  label: string;
  bodyTokens: MarkdownToken[];
}

export interface FootnoteRefToken {
  type: "footnoteRef";
  raw: string;
  identifier: string;
  label: string;
}

export interface MarkToken {
  type: "markInline";
  raw: string;
  text: string;
  tokens: MarkdownToken[];
}

export interface ShortToken {
  type: "kbdInline" | "supInline" | "subInline";
  raw: string;
  text: string;
}

/** A tag that only says how words are meant, around ordinary tokens. */
export interface ElementToken {
  type: "element";
  raw: string;
  tag: string;
  title?: string | undefined;
  tokens: MarkdownToken[];
}

export type OwnToken =
  | MathToken
  | DetailsToken
  | FootnoteDefToken
  | FootnoteRefToken
  | MarkToken
  | ElementToken
  | ShortToken;

/** One piece of a parsed text; what the lexer knows, and what we taught it. */
export type MarkdownToken = MarkedToken | OwnToken;

export type LinkToken = Tokens.Link;
export type ImageToken = Tokens.Image;
export type CodeToken = Tokens.Code;
export type ListItem = Tokens.ListItem;
export type TableToken = Tokens.Table;
export type TableCell = Tokens.TableCell;

/** The lexer types its children loosely; these are ours. */
export const childTokens = (tokens: readonly Token[] | undefined) =>
  (tokens ?? []) as readonly MarkdownToken[];

/** What a block holds that are blocks themselves. */
export function childBlocks(token: MarkdownToken): readonly MarkdownToken[] {
  if (token.type === "list") return token.items.flatMap((item) => childTokens(item.tokens));
  if (token.type === "blockquote") return childTokens(token.tokens);
  return "bodyTokens" in token ? token.bodyTokens : [];
}
