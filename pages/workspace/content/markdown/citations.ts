import { parseAddress } from "@zundra/protocol/addresses";
import type { SourceRedirects } from "../../facts/links/source-redirects.ts";
import type { LinkToken, MarkdownToken } from "../../facts/markdown/tokens.ts";
import { linkKindOf } from "../links/link-kinds.ts";

/** Sources stand in brackets behind what they prove: "(Source: [A](…), [B](…))". */

const blanks = String.raw`[ \t\u00a0\u3000]*`;
const leadWords = "来源|参考|出处|详见|参见|引自|Sources?|Ref|Via";
const opening = new RegExp(
  `${blanks}[(（]${blanks}(?:(?:${leadWords})${blanks}[:：]?${blanks})?$`,
  "i",
);
const closing = new RegExp(`^${blanks}[)）](?:${blanks}(?=$|[，。、；：！？）》」』】,.!?;:]))?`);
const separator = new RegExp(`^${blanks}[,，、;；/|·]?${blanks}$`);
const cjkClose = /[）》」』】][ \t\u00a0]*$/;

/** Whether a text ends with a bracket that leaves room behind it. */
export const endsWithCjkClose = (text: string): boolean => cjkClose.test(text);

const plainText = (token: MarkdownToken | undefined): string | undefined =>
  token?.type === "text" && !token.tokens ? token.text : undefined;

/** Whether a link may stand for a source: it leads to a website, and is shown as nothing else. */
export type IsCitation = (link: LinkToken) => boolean;

export interface CitationGroup {
  links: LinkToken[];
  /** The place of the text with the closing bracket. */
  closeIndex: number;
}

/** The group of sources for which the text at `index` opens a bracket. */
export function citationGroupAt(
  tokens: readonly MarkdownToken[],
  index: number,
  isCitation: IsCitation,
): CitationGroup | undefined {
  if (!opening.test(plainText(tokens[index]) ?? "")) return undefined;
  const links: LinkToken[] = [];
  for (let at = index + 1; at < tokens.length; at++) {
    const token = tokens[at];
    const text = plainText(token);
    if (token?.type === "link" && isCitation(token)) links.push(token);
    else if (text === undefined || links.length === 0) return undefined;
    else if (closing.test(text)) return { links, closeIndex: at };
    else if (!separator.test(text) || tokens[at - 1]?.type !== "link") return undefined;
  }
  return undefined;
}

export const isSourceLink: IsCitation = (link) => {
  const { file, external, redirect } = linkKindOf(link);
  return !file && (redirect !== undefined || external !== undefined);
};

/** All groups of a run of text. */
export function citationGroupsOf(
  tokens: readonly MarkdownToken[],
  isCitation: IsCitation,
): CitationGroup[] {
  const groups: CitationGroup[] = [];
  for (let index = 0; index < tokens.length; index++) {
    const group = citationGroupAt(tokens, index, isCitation);
    if (!group) continue;
    groups.push(group);
    // The text that closes one group may open the next.
    index = group.closeIndex - 1;
  }
  return groups;
}

const ownKeys = new WeakMap<LinkToken, string>();

/** What two links have in common that lead to one source. */
export function citationKeyOf(link: LinkToken, redirects: SourceRedirects): string {
  const { redirect } = linkKindOf(link);
  if (redirect) {
    const resolved = redirects.get(redirect);
    return resolved ? addressKey(resolved) : `pointer:${redirect}`;
  }
  const known = ownKeys.get(link) ?? addressKey(link.href);
  ownKeys.set(link, known);
  return known;
}

function addressKey(address: string): string {
  const url = parseAddress(address);
  if (!url) return address;
  const host = url.hostname.replace(/^www\./, "") + (url.port && `:${url.port}`);
  const path = url.pathname === "/" ? "/" : url.pathname.replace(/\/+$/, "");
  return `${url.protocol}//${host}${path}${url.search}`;
}

export interface CollapsedRun {
  tokens: readonly MarkdownToken[];
  /** Links that follow a bracket which leaves room behind it. */
  afterCjkClose: ReadonlySet<MarkdownToken>;
}

const withText = (text: string): MarkdownToken[] =>
  text === "" ? [] : [{ type: "text", raw: text, text }];

/** A run of text in which numbers stand for the brackets with sources; each number once. */
export function collapseCitationGroups(
  given: readonly MarkdownToken[],
  numbers: ReadonlyMap<LinkToken, number>,
): CollapsedRun {
  const isNumbered: IsCitation = (link) => numbers.has(link);
  const afterCjkClose = new Set<MarkdownToken>();
  const result: MarkdownToken[] = [];
  const tokens = [...given];
  for (let index = 0; index < tokens.length; index++) {
    const token = tokens[index]!;
    const group = citationGroupAt(tokens, index, isNumbered);
    if (!group) {
      result.push(token);
      continue;
    }
    const before = (plainText(token) ?? "").replace(opening, "");
    result.push(...withText(before));
    if (before === "") trimLastText(result);

    const shown = new Set<number | undefined>();
    const links = group.links.filter((link) => {
      const number = numbers.get(link);
      return !shown.has(number) && shown.add(number);
    });
    if (links[0] && endsWithCjkClose(plainText(result.at(-1)) ?? "")) afterCjkClose.add(links[0]);
    result.push(...links);

    const rest = (plainText(tokens[group.closeIndex]) ?? "").replace(closing, "");
    if (rest === "") index = group.closeIndex;
    else {
      tokens.splice(group.closeIndex, 1, ...withText(rest));
      index = group.closeIndex - 1;
    }
  }
  return { tokens: result, afterCjkClose };
}

/** No blank is left between a word and its number. */
function trimLastText(tokens: MarkdownToken[]): void {
  const text = plainText(tokens.at(-1))?.trimEnd();
  if (text !== undefined) tokens.splice(-1, 1, ...withText(text));
}
