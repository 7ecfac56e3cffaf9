import { childTokens } from "./tokens.ts";
import type { ImageToken, LinkToken, ListItem, MarkdownToken, TableCell } from "./tokens.ts";

/** Where a link or picture stands. */
export interface TokenPlace {
  listItem?: ListItem | undefined;
  cell?: TableCell | undefined;
  /** Whether a run of text that holds HTML counts as closed: it is drawn as HTML, in one piece. */
  stopAtHtml?: boolean;
}

export type VisitToken = (token: LinkToken | ImageToken, place: TokenPlace) => void;

/** Calls `visit` with every link and picture, in the order of the text. */
export function walkTokens(
  tokens: readonly MarkdownToken[],
  visit: VisitToken,
  place: TokenPlace = {},
): void {
  if (place.stopAtHtml && tokens.some(({ type }) => type === "html")) return;
  for (const token of tokens) {
    switch (token.type) {
      case "link":
      case "image":
        visit(token, place);
        break;
      case "detailsBlock":
        walkTokens(token.summaryTokens, visit, { ...place, stopAtHtml: true });
        walkTokens(token.bodyTokens, visit, { ...place, stopAtHtml: false });
        break;
      case "footnoteDef":
        walkTokens(token.bodyTokens, visit, { ...place, stopAtHtml: false });
        break;
      case "list":
        for (const listItem of token.items) {
          walkTokens(childTokens(listItem.tokens), visit, { listItem, stopAtHtml: false });
        }
        break;
      case "table":
        for (const cell of [token.header, ...token.rows].flat()) {
          walkTokens(childTokens(cell.tokens), visit, { ...place, cell, stopAtHtml: true });
        }
        break;
      case "code":
      case "codespan":
      case "html":
        break;
      default:
        if ("tokens" in token && token.tokens) {
          const stopAtHtml = token.type !== "blockquote";
          walkTokens(childTokens(token.tokens), visit, { ...place, stopAtHtml });
        }
    }
  }
}
