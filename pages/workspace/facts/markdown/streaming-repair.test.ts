import { expect, test } from "vitest";
import { repairStreamingMarkdown } from "./streaming-repair.ts";

test.each([
  ["a **bold", "a **bold**"],
  ["a **bold ", "a **bold** "],
  ["a **", "a "],
  ["**a *b", "**a *b***"],
  ["a `co", "a `co`"],
  ["~~no", "~~no~~"],
  ["2 * 3", "2 * 3"],
  ["See [the pl", "See [the pl"],
  ["See [the plan](https://a.b/pl", "See the plan"],
  ["Look ![a cat](https://a.b/c", "Look "],
  ["$$\nx^2", "$$\nx^2\n$$"],
  ["So $$", "So "],
  ["| a | b |\n| -", "| a | b |\n| --- | --- |"],
  ["Two things:\n-", "Two things:"],
  ["Text\n\n##", "Text\n"],
  ["a <su", "a "],
  ["a\n``", "a"],
  ["```js\nconst a = **b", "```js\nconst a = **b"],
  [
    "<details>\n<summary>S</summary>\n\ntext",
    "<details>\n<summary>S</summary>\n\ntext\n\n</details>",
  ],
])("%j looks as the whole text will: %j", (text, repaired) => {
  expect(repairStreamingMarkdown(text)).toBe(repaired);
});
