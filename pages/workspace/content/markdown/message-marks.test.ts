import { expect, test } from "vitest";
import { parseMarkdown } from "../../facts/markdown/parse-markdown.ts";
import { childTokens } from "../../facts/markdown/tokens.ts";
import { collapseCitationGroups } from "./citations.ts";
import { MessageMarker } from "./message-marks.ts";

const redirects = new Map<string, string>();

function markedOf(text: string) {
  const tokens = parseMarkdown(text);
  return { tokens, ...new MessageMarker().mark(tokens, { redirects }) };
}

test("numbers sources in brackets, the same one with the same number", () => {
  const { tokens, marks } = markedOf(
    "Water is wet (Source: [A](https://a.b/x), [B](https://c.d/)). So is rain ([A](https://www.a.b/x/)).\n\n" +
      "See [B](https://c.d/), and （[甲](https://e.f/)）。",
  );
  const texts = tokens.map((token, index) => {
    const numbers = marks[index]?.citations ?? new Map();
    const run = collapseCitationGroups(childTokens("tokens" in token ? token.tokens : []), numbers);
    return run.tokens
      .map((part) => (part.type === "link" ? `[${numbers.get(part) ?? part.text}]` : part.raw))
      .join("");
  });
  expect(texts.filter(Boolean)).toEqual([
    "Water is wet[1][2]. So is rain[1].",
    "See [B], and[3]。",
  ]);
});

test("numbers footnotes in the order in which the text names them", () => {
  const { footnotes } = markedOf(
    "One[^b], two[^a], again[^b], none[^c].\n\n[^a]: First\n[^b]: Second, see[^d]\n[^d]: Third\n[^e]: Unused",
  );
  expect(footnotes?.items.map(({ label, number, refCount }) => [label, number, refCount])).toEqual([
    ["b", 1, 2],
    ["a", 2, 1],
    ["d", 3, 1],
    ["e", 4, 0],
  ]);
});

test("finds moments of the film that the text speaks of", () => {
  const film = "[Film](https://www.youtube.com/watch?v=dQw4w9WgXcQ)";
  const { marks } = markedOf(
    `# A\n\n${film}\n\n- \`1:05\` begins\n- \`2:10 – 3:00\` goes on\n\n# B\n\nAt \`4:00\` o'clock.`,
  );
  const moments = marks.flatMap(({ timestamps }) => [...timestamps.values()]);
  expect(moments.map(({ start, end }) => [start, end])).toEqual([
    [65, undefined],
    [130, 180],
  ]);
});

test("a block keeps its marks while the text grows", () => {
  const marker = new MessageMarker();
  const text = "Water is wet ([A](https://a.b/)).\n\nMore text.\n\nStill more.\n\nThe end";
  const before = marker.mark(parseMarkdown(text, true), { redirects }).marks;
  const after = marker.mark(parseMarkdown(`${text} is near ([A](https://a.b/)).`, true), {
    redirects,
  });
  expect(after.marks[0]).toBe(before[0]);
  expect([...(after.marks.at(-1)?.citations.values() ?? [])]).toEqual([1]);
});
