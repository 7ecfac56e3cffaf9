import { childTokens } from "../../facts/markdown/tokens.ts";
import type { MarkdownToken } from "../../facts/markdown/tokens.ts";

/** The words of a text in one line, for where only plain text fits. */
export const tokensPlainText = (tokens: readonly MarkdownToken[]): string =>
  tokens.map(plainTextOf).join("").replace(/\s+/g, " ").trim();

function plainTextOf(token: MarkdownToken): string {
  if (token.type === "space" || token.type === "def" || token.type === "footnoteDef") return "";
  if (token.type === "list") {
    return token.items.map((item) => tokensPlainText(childTokens(item.tokens))).join(" ");
  }
  const children = "tokens" in token ? childTokens(token.tokens) : [];
  if (children.length > 0) return children.map(plainTextOf).join("");
  return "text" in token ? token.text : "";
}

/** The same for whole blocks, which the lines between them part. */
export const blocksPlainText = (tokens: readonly MarkdownToken[]): string =>
  tokens
    .map((token) => tokensPlainText([token]))
    .filter(Boolean)
    .join(" ");
