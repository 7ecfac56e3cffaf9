import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { searchQueriesOf } from "./search-queries.ts";
import type { SearchItem } from "./search-queries.ts";

const read = (item: Partial<SearchItem>, media = {}) =>
  searchQueriesOf({ id: "1", name: "web_search", ...item }, media, t);

test("queries come once each, wherever an agent writes them", () => {
  expect(read({ queries: ["tides", "moon"], arguments: { queries: [" tides "] } }).queries).toEqual(
    ["tides", "moon"],
  );
  expect(read({ action: { query: "tides" } }).queries).toEqual(["tides"]);
});

test("a summary loses its marks and its list of sources", () => {
  const text =
    "(no answer returned)\nTwice a day [1, 2] .\n\n**Sources**\n1. Tides: https://a.org/t";
  const { summaryText, sources } = read({}, { text });
  expect(summaryText).toBe("Twice a day.");
  expect(sources).toEqual([{ label: "Tides", url: "https://a.org/t", index: 1 }]);
  expect(read({ query: "x", result: "Web search for x" }).summaryText).toBe("");
});
