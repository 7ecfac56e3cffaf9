import { expect, test } from "vitest";
import { diffParts, groupRows, splitFixedRows, splitLabel } from "./menu-items.ts";

test("items that follow each other are one group", () => {
  const [a, b, c] = [{ id: "a" }, { id: "b" }, { id: "c" }];
  const heading = { heading: "More" };
  expect(groupRows([a, b, heading, c])).toEqual([[a, b], heading, [c]]);
});

test("only projects scroll, what makes new ones stays", () => {
  const rows = [{ id: "project:1" }, { separator: true as const }, { id: "project:new" }];
  expect(splitFixedRows(rows)).toEqual({ scrolling: rows.slice(0, 1), fixed: rows.slice(1) });
  expect(splitFixedRows(rows.slice(0, 2))).toBeUndefined();
});

test.each([
  ["a".repeat(22), undefined],
  ["quarterly-report-2026-v1.pdf".padStart(30, "x"), 11],
  ["x".repeat(100), 14],
  // Half of a sign would show as a box.
  ["😀".repeat(25), 20],
])("a long label keeps its end: %s", (label, kept) => {
  expect(splitLabel(label)?.tail.length).toBe(kept);
});

test.each([
  ["+12 -3", ["+12", "-3"]],
  ["-3", ["-3"]],
  ["12", undefined],
  ["+1 -2 +3", undefined],
])("the badge %j counts lines: %j", (badge, parts) => {
  expect(diffParts(badge)).toEqual(parts);
});
