import { expect, test } from "vitest";
import { parseMarkdown } from "../../facts/markdown/parse-markdown.ts";
import { childTokens } from "../../facts/markdown/tokens.ts";
import type { MarkdownToken } from "../../facts/markdown/tokens.ts";
import { groupParagraphTokens } from "./paragraph-segments.ts";

const textOf = (token: MarkdownToken): string =>
  token.type === "link" ? `(${token.text})` : "text" in token ? token.text : "";

// What stands in "<…>" stays on one line.
test.each([
  ["a word with a badge", "It is so **very wet**[1](u). Yes", "It is so very <wet(1).> Yes"],
  [
    "the last character of a long word",
    "Donaudampfschifffahrt[1](u)",
    "Donaudampfschifffahr<t(1)>",
  ],
  [
    "no two characters alone on a line",
    "今天的天气非常好，去散步吧。",
    "今天的天气非常好，<去散步吧。>",
  ],
  ["nothing in other scripts", "Just a few words", "Just a few words"],
])("keeps together %s", (_name, text, expected) => {
  const [paragraph] = parseMarkdown(text);
  const tokens = childTokens(paragraph && "tokens" in paragraph ? paragraph.tokens : []);
  const segments = groupParagraphTokens(tokens, ({ type }) => type === "link", true);
  const lines = segments.map(({ tokens: parts, keepTogether }) => {
    const words = parts.map(textOf).join("");
    return keepTogether ? `<${words}>` : words;
  });
  expect(lines.join("")).toBe(expected);
});
