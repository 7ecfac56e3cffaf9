import { decodeEntities } from "@zundra/protocol/html-entities";
import { joinArtifactCopies } from "./artifact-copies.ts";
import { attributeOf, harmlessTags, isHtmlTag, readTag, removedWithContents } from "./html-tags.ts";
import type { HtmlTag } from "./html-tags.ts";
import { childTokens } from "./tokens.ts";
import type { MarkdownToken } from "./tokens.ts";

/** The last touch on a run of text: tags become elements, and doubled links one. */
export function settleInlines(tokens: MarkdownToken[]): void {
  if (tokens.some(({ type }) => type === "html")) {
    tokens.splice(0, tokens.length, ...nestTags(tokens));
  }
  joinArtifactCopies(tokens);
}

interface OpenTag {
  tag: HtmlTag;
  raw: string;
  tokens: MarkdownToken[];
}

const deepest = 16;

const textToken = (text: string): MarkdownToken => ({ type: "text", raw: text, text });

/** Puts what stands between two tags into an element; tags that mean nothing here go. */
function nestTags(tokens: readonly MarkdownToken[]): MarkdownToken[] {
  const result: MarkdownToken[] = [];
  const open: OpenTag[] = [];
  const add = (...added: MarkdownToken[]) => (open.at(-1)?.tokens ?? result).push(...added);
  const close = (isClosed: boolean) => {
    const element = open.pop();
    if (element) add(...elementTokens(element, isClosed));
  };

  for (const token of tokens) {
    const tag = token.type === "html" ? readTag(token.raw.trim()) : undefined;
    if (token.type !== "html") {
      add(token);
    } else if (!tag) {
      continue;
    } else if (!isHtmlTag(tag.name)) {
      add(textToken(token.raw));
    } else if (tag.name === "br") {
      add({ type: "br", raw: token.raw });
    } else if (!tag.closes) {
      if (!isVoid.test(tag.name) && open.length < deepest)
        open.push({ tag, raw: token.raw, tokens: [] });
    } else if (open.some((element) => element.tag.name === tag.name)) {
      while (open.at(-1)?.tag.name !== tag.name) close(false);
      close(true);
    }
  }
  while (open.length > 0) close(false);
  return result;
}

const isVoid = /^(?:area|base|col|embed|hr|img|input|link|meta|param|source|track|wbr)$/;

function elementTokens({ tag, raw, tokens }: OpenTag, isClosed: boolean): MarkdownToken[] {
  const { name } = tag;
  const whole = raw + tokens.map((token) => token.raw).join("") + (isClosed ? `</${name}>` : "");
  if (harmlessTags.has(name)) {
    const title = attributeOf(tag, "title");
    return [
      { type: "element", raw: whole, tag: name, title: title && decodeEntities(title), tokens },
    ];
  }
  const href = name === "a" ? attributeOf(tag, "href") : undefined;
  if (href !== undefined) {
    const text = plainText(tokens);
    return [{ type: "link", raw: whole, href: decodeEntities(href), title: null, text, tokens }];
  }
  if (isClosed) return removedWithContents.has(name) ? [] : tokens;
  // "Put it into a <div> of its own": a word, not a tag.
  return tag.attributes.trim() ? tokens : [textToken(raw), ...tokens];
}

const plainText = (tokens: readonly MarkdownToken[]): string =>
  tokens
    .map((token) =>
      "tokens" in token && token.tokens
        ? plainText(childTokens(token.tokens))
        : "text" in token
          ? token.text
          : "",
    )
    .join("");
