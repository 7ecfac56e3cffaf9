import { expect, test } from "vitest";
import { placeTooltip } from "./place-tooltip.ts";
import type { TooltipSide } from "./place-tooltip.ts";

const whole = { left: 0, width: 1000, height: 600 };
const at = (left: number, top: number) => ({ left, top, right: left + 40, bottom: top + 20 });

test.each<[string, ReturnType<typeof at>, TooltipSide, object, typeof whole?]>([
  ["below", at(500, 100), "bottom", { left: 470, top: 128, side: "bottom" }],
  ["to the left of the right edge", at(950, 100), "right", { left: 842, top: 95, side: "left" }],
  ["below the upper edge", at(500, 10), "top", { left: 470, top: 38, side: "bottom" }],
  ["above the lower edge", at(500, 570), "bottom", { left: 470, top: 532, side: "top" }],
  ["inside the left edge", at(0, 100), "bottom", { left: 8, top: 128, side: "bottom" }],
  [
    "inside its boundary",
    at(300, 100),
    "bottom",
    { left: 308, top: 128, side: "bottom" },
    { left: 300, width: 400, height: 600 },
  ],
])("a tooltip shows %s", (_, target, side, place, boundary = whole) => {
  expect(placeTooltip(target, 100, 30, boundary, side)).toEqual(place);
});
