import { expect, test } from "vitest";
import { workTime } from "../../../../tests/work-time.ts";
import { splitSourcesSection } from "./split-sources.ts";

const list = "\n\n**Sources**\n[1] https://example.org/a\n- Tides: <https://example.com/b>\n";

test.each([
  ["a list at the end", `Tides turn.${list}`, "Tides turn.", [1, 1]],
  ["a source behind the word", "Yes.\nSources: [A](https://a.org)", "Yes.", [1]],
  ["the word alone", "See [A](https://a.org).\nSources:", undefined, []],
  ["more of the answer behind the list", `Tides turn.${list}\nSo go at noon.`, undefined, []],
  ["who paid", "A cat (`generate_image`, Google API)!（来源：Zundra credits）", "A cat!", []],
  ["the word in a sentence", "Sources: I asked three people.", undefined, []],
])("an answer with %s", (_, text, body, indexes) => {
  const split = splitSourcesSection(text);
  expect(split.body).toBe(body ?? text);
  expect(split.sources.map(({ index }) => index)).toEqual(indexes);
});

test("a source keeps the brackets of its address", () => {
  const address = "https://en.wikipedia.org/wiki/Mercury_(planet)";
  const { sources } = splitSourcesSection(`Hot.\n\n**Sources**\n- [Mercury](${address})`);
  expect(sources).toMatchObject([{ label: "Mercury", url: address }]);
});

test("a growing answer reads like a finished one at each step, and never shows half a source", () => {
  const text = `${"Tides turn (Source: Google API).\n\n".repeat(40)}Twice a day.${list}`;
  for (let length = 0; length <= text.length; length += 7) {
    const { body } = splitSourcesSection(text.slice(0, length), true);
    expect(body).not.toMatch(/Google API\)|https|\[1|\(S|Sources/);
  }
  const fresh = `Anew. ${text}`;
  expect(`Anew. ${splitSourcesSection(text).body}`).toBe(splitSourcesSection(fresh).body);
});

test.each([
  ["brackets", `Sources:\n${"[".repeat(1_000_000)}`],
  ["headings", "Sources:\n".repeat(100_000)],
  ["blanks", `${" ".repeat(1_000_000)}Google API`],
  ["open notes", "(Source: ".repeat(100_000) + "Google API"],
])("a million characters of %s take no time", (_, text) => {
  const start = workTime();
  splitSourcesSection(text);
  expect(workTime() - start).toBeLessThan(3000);
});
