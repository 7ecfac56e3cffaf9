import { expect, test } from "vitest";
import { rangeAfterClick } from "./code-view.tsx";

test.each([
  ["a line", undefined, 12, false, { start: 12 }],
  ["the same line again", { start: 12 }, 12, false, undefined],
  ["a line in a range", { start: 12, end: 20 }, 12, false, { start: 12 }],
  ["more lines with Shift", { start: 12 }, 20, true, { start: 12, end: 20 }],
  ["lines above with Shift", { start: 12, end: 20 }, 5, true, { start: 5, end: 12 }],
  ["Shift without a beginning", undefined, 5, true, { start: 5 }],
])("a click selects %s", (_case, range, line, isExtending, next) => {
  expect(rangeAfterClick(range, line, isExtending)).toEqual(next);
});
