import { parseMarkdown } from "./parse-markdown.ts";
import { walkTokens } from "./walk-tokens.ts";

export interface MarkdownLink {
  href: string;
  isImage: boolean;
}

/** The links and pictures of a text, as the transcript draws them and in its order. */
export function markdownLinks(text: string): MarkdownLink[] {
  const links: MarkdownLink[] = [];
  walkTokens(parseMarkdown(text), ({ href, type }) => {
    links.push({ href, isImage: type === "image" });
  });
  return links;
}
