import { expect, test } from "vitest";
import { applyChange, changeBetween, placeAfter } from "./text-change.ts";

const long = "0123456789".repeat(2000);

test.each([
  ["", "a"],
  ["a", ""],
  ["ab", "ab"],
  ["aaa", "aa"],
  ["Add a bean", "Add a pea"],
  [long, `${long}!`],
  [long, `!${long}`],
  [`${long}a${long}`, `${long}bc${long}`],
  [long, long.slice(5000)],
])("the change between two texts makes one out of the other", (before, now) => {
  const change = changeBetween(before, now);
  expect(applyChange(before, change)).toBe(now);
  const most = Math.abs(before.length - now.length) + 9;
  expect(change.removed + change.inserted.length).toBeLessThanOrEqual(most);
});

test("a place keeps its words around it", () => {
  const change = { at: 2, removed: 3, inserted: "x" };
  expect([0, 1, 2, 4, 5, 8].map((place) => placeAfter(place, change))).toEqual([0, 1, 3, 3, 3, 6]);
});
