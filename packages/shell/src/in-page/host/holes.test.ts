import { expect, test } from "vitest";
import { pathAround } from "./holes.ts";

test("a hole leaves what lies above it", () => {
  const hole = { x: 100, y: 50, width: 200, height: 100 };
  const around = (...covered: Parameters<typeof pathAround>[1]) =>
    pathAround(hole, covered).split("Z").slice(1, -1);
  expect(around()).toEqual(["M100 50h200v100h-200"]);
  expect(around({ x: 0, y: 0, width: 90, height: 90 })).toEqual(["M100 50h200v100h-200"]);
  expect(around({ x: 250, y: 0, width: 100, height: 80 })).toEqual([
    "M100 50h150v30h-150",
    "M100 80h200v70h-200",
  ]);
  expect(around({ x: 0, y: 0, width: 999, height: 999 })).toEqual([]);
  const round = pathAround({ ...hole, radius: 10 }, [])
    .split("Z")
    .slice(2, -1);
  expect(round).toEqual(["M100 150h10A10 10 0 0 1 100 140", "M300 150h-10A10 10 0 0 0 300 140"]);
  // Only the corners that lie in the hole are round.
  const menu = { x: 250, y: 100, width: 100, height: 30, radius: 10 };
  expect(around(menu).slice(3)).toEqual([
    "M250 100h10A10 10 0 0 0 250 110",
    "M250 130h10A10 10 0 0 1 250 120",
  ]);
});
