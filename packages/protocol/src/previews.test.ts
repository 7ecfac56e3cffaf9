import { expect, it } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import { lastAgentText, markdownToPlainText, sideChatTitle } from "./previews.ts";

it.each([
  ["# Title\n\n- **one** `two`\n2. three\n> four", "Title one two three four"],
  ["See [the page](https://en.example/X_(y)) ![alt](a.png)!", "See the page alt!"],
  ["[![badge](a.svg)](https://example.com)", "badge"],
  ["```ts\nconst a = 1\n```", "const a = 1"],
  ["_Wrote_ my_data.json and `__init__.py`", "Wrote my_data.json and __init__.py"],
  ["| bed | month |\n| :-- | --- |\n| 1 | May |", "bed month 1 May"],
  ["a".repeat(200), `${"a".repeat(139)}…`],
  [`${"a".repeat(138)}😀😀`, `${"a".repeat(138)}…`],
])("shows %j as one line", (markdown, expected) => {
  expect(markdownToPlainText(markdown)).toBe(expected);
});

it.each(["[", "![", "[a](", "[a](b(c)", "```", "# ", "1", "_", "a_", "`", "|", "-|", "| "])(
  "reads a megabyte of %j soon",
  (piece) => {
    const started = workTime();
    markdownToPlainText(piece.repeat(1_000_000 / piece.length));
    expect(workTime() - started).toBeLessThan(4000);
  },
);

const question = { type: "userMessage", displayText: " ", text: "What?" };

it.each([
  [
    "an answer",
    [question, { type: "agentMessage", text: "*Yes.*\n\n[GOAL_COMPLETE]" }],
    { text: "Yes.", role: "assistant", kind: "text", at: "2" },
  ],
  [
    "a picture",
    [question, { type: "generatedImage" }],
    { text: "", role: "assistant", kind: "image", at: "2" },
  ],
  [
    "the question",
    [question, { type: "agentMessage", text: "" }],
    { text: "What?", role: "user", kind: "text", at: "1" },
  ],
  [
    "an attachment",
    [{ type: "userMessage", attachments: [{ name: "a.pdf", kind: "file" }] }],
    { text: "a.pdf", role: "user", kind: "file", at: "1" },
  ],
])("previews %s of the newest turn that has anything to show", (_name, items, expected) => {
  const turns = [
    { items: [{ type: "agentMessage", text: "old" }] },
    { status: "completed", startedAt: "1", completedAt: "2", items },
    { status: "inProgress", items: [{ type: "reasoning" }] },
  ];
  expect(lastAgentText(turns)).toEqual({ status: "completed", ...expected });
});

it.each([
  ["Can you explain the cache?", "", "explain the cache"],
  ["what's new in 4.0. Thanks", "", "new in 4.0. Thanks"],
  ["请解释 缓存是什么呢？谢谢", "", "缓存"],
  ["帮我看下一二三四五六七八九十一二三四五六七八九十", "", "一二三四五六七八九十一二三四五六七八…"],
  ["?", "", "Side chat"],
  ["", undefined, "Side chat"],
  ["anything", " My\n title ", "My title"],
  ["anything", "a".repeat(40), `${"a".repeat(36)}…`],
])("names the side chat of %j, %j", (prompt, title, expected) => {
  expect(sideChatTitle(prompt, title)).toBe(expected);
});

it("names a side chat soon after a megabyte of question marks", () => {
  const started = workTime();
  sideChatTitle(`a${"吗".repeat(1_000_000)}`);
  expect(workTime() - started).toBeLessThan(4000);
});
