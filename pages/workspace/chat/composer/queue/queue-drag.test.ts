import { expect, test } from "vitest";
import { dragLimits, placeOver, placeWhile } from "./queue-drag.ts";

/** Three rows of 20 with a gap of 4. */
const boxes = [0, 24, 48].map((top) => ({ top, height: 20 }));

test("a row passes another once it covers its middle", () => {
  expect([0, 13, 15, 39, 60].map((offset) => placeOver(boxes, 0, offset))).toEqual([0, 0, 1, 2, 2]);
  expect([-13, -15, -60].map((offset) => placeOver(boxes, 2, offset))).toEqual([2, 1, 0]);
  expect(dragLimits(boxes, 1)).toEqual([-29, 29]);
});

const places = (from: number, over: number) =>
  [0, 1, 2].map((index) => placeWhile({ from, over, step: 24 }, index));

test("the others make room for it", () => {
  expect(places(0, 2)).toEqual([2, 0, 1]);
  expect(places(2, 1)).toEqual([0, 2, 1]);
});
