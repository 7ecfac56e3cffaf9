import { expect, test } from "vitest";
import { visibleWindowBounds } from "./window-bounds.ts";

const laptop = { x: 0, y: 25, width: 1440, height: 875 };
const screen = { x: 1440, y: 0, width: 1920, height: 1080 };

test.each([
  ["nothing saved", undefined, [laptop], [100, 38, 1240, 850]],
  ["no display known", undefined, [], [100, 25, 1240, 850]],
  ["on the second display", [1500, 40, 900, 700], [laptop, screen], [1500, 40, 900, 700]],
  ["its display is gone", [1500, 40, 900, 700], [laptop], [540, 40, 900, 700]],
  ["all but a corner is outside", [1400, 860, 900, 700], [laptop], [540, 200, 900, 700]],
  ["larger than the display", [0, 0, 3000, 2000], [laptop], [0, 25, 1440, 875]],
  [
    "a display below the least size",
    [50, 50, 300, 300],
    [{ ...laptop, width: 600, height: 500 }],
    [0, 25, 600, 500],
  ],
])("a window can be reached: %s", (_name, saved, areas, expected) => {
  const [x = 0, y = 0, width = 0, height = 0] = saved ?? [];
  const bounds = visibleWindowBounds(saved && { x, y, width, height }, areas);
  expect([bounds.x, bounds.y, bounds.width, bounds.height]).toEqual(expected);
});
