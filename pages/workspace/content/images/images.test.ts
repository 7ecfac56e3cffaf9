import { expect, test } from "vitest";
import { nextLarger, nextSmaller, wheelZoom, zoomed } from "./lightbox-zoom.ts";

test("a zoom goes from step to step, and not below the floor", () => {
  expect([nextLarger(99), nextLarger(500), nextSmaller(101, 10), nextSmaller(12, 11)]).toEqual([
    125, 500, 75, 11,
  ]);
  expect(wheelZoom(100, -1, false)).toBe(105);
  expect(zoomed({ zoom: 200, x: 30, y: 10 }, 400, 10)).toEqual({ zoom: 400, x: 60, y: 20 });
  expect(zoomed({ zoom: 200, x: 30, y: 10 }, 80, 10)).toEqual({ zoom: 80, x: 0, y: 0 });
});
