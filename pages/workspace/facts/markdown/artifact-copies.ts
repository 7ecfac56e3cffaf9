import { childTokens } from "./tokens.ts";
import type { LinkToken, MarkdownToken } from "./tokens.ts";

/**
 * Agents name a file that they made twice: where the program keeps it, and its copy in the
 * workspace, as "**[chart](file:…)** ([workspace copy](file:…))". The reader gets one link, to the
 * copy.
 */

const opening = /\s*[(（]$/;
const closing = /^[)）]/;
const isCopyLabel = /^\s*(?:workspace\s*copy|工作区副本)\s*$/i;
const isArtifact = /^file:.*\/zundra\/artifacts\//i;

const isCopy = (token: MarkdownToken | undefined): token is LinkToken =>
  token?.type === "link" && isCopyLabel.test(token.text);

/** The link to an artifact that a token is or holds alone. */
function artifactLink(token: MarkdownToken | undefined): LinkToken | undefined {
  if (token?.type === "link") return isArtifact.test(token.href) ? token : undefined;
  const children = token?.type === "strong" ? childTokens(token.tokens) : [];
  return children.length === 1 ? artifactLink(children[0]) : undefined;
}

export function joinArtifactCopies(tokens: MarkdownToken[]): void {
  for (let index = tokens.length - 2; index > 0; index--) {
    const copy = tokens[index];
    const [before, after] = [tokens[index - 1], tokens[index + 1]];
    if (!isCopy(copy) || before?.type !== "text" || after?.type !== "text") continue;
    if (!opening.test(before.text) || !closing.test(after.text)) continue;

    const textBefore = before.text.replace(opening, "");
    const link = textBefore === "" ? artifactLink(tokens[index - 2]) : undefined;
    if (link && /^file:/i.test(copy.href)) link.href = copy.href;
    before.text = textBefore + after.text.replace(closing, "");
    tokens.splice(index, 2);
    if (before.text === "") tokens.splice(index - 1, 1);
  }
}
