import { expect, test } from "vitest";
import { createPointerTrail, pointInTriangle } from "./hover-intent.ts";
import { placeAtAnchor, placeAtPoint, placeFlyout } from "./menu-placement.ts";

const window = { width: 1000, height: 600 };
const anchorAt = (left: number, top: number) => ({
  left,
  top,
  right: left + 100,
  bottom: top + 28,
});

test.each([
  {
    title: "below its anchor, starting where that starts",
    anchor: anchorAt(200, 100),
    place: { left: 200, top: 134, maxHeight: 576 },
  },
  {
    title: "above where there is too little room below",
    anchor: anchorAt(200, 500),
    place: { left: 200, top: 194, maxHeight: 576 },
  },
  {
    title: "above when asked to",
    above: true,
    anchor: anchorAt(200, 400),
    place: { left: 200, top: 94, maxHeight: 576 },
  },
  {
    title: "ending where its anchor ends",
    end: true,
    anchor: anchorAt(700, 100),
    place: { left: 600, top: 134, maxHeight: 576 },
  },
  {
    title: "never beyond the window",
    anchor: anchorAt(950, 100),
    place: { left: 792, top: 134, maxHeight: 576 },
  },
  {
    title: "scrolling where it is taller than any room",
    menu: { width: 200, height: 900 },
    anchor: anchorAt(200, 200),
    place: { left: 200, top: 228, maxHeight: 360 },
  },
  {
    title: "no higher than it may grow, and where it was before",
    menu: { width: 200, height: 900 },
    heightCap: 416,
    left: 40,
    anchor: anchorAt(200, 100),
    place: { left: 40, top: 134, maxHeight: 416 },
  },
])("a menu opens $title", ({ anchor, place, above = false, end = false, ...toPlace }) => {
  const menu = { width: 200, height: 300 };
  expect(placeAtAnchor(anchor, { above, end }, { window, menu, ...toPlace })).toEqual(place);
});

test.each([
  { point: { x: 300, y: 200 }, place: { left: 302, top: 202, maxHeight: 576 } },
  { point: { x: 900, y: 500 }, place: { left: 698, top: 288, maxHeight: 576 } },
  { point: { x: 10, y: 0 }, place: { left: 12, top: 12, maxHeight: 576 } },
])("a context menu opens at $point", ({ point, place }) => {
  const menu = { width: 200, height: 300 };
  expect(placeAtPoint(point, { window, menu })).toEqual(place);
});

test.each([
  { menu: { left: 100, right: 300 }, width: 200, side: "right", left: 306 },
  { menu: { left: 700, right: 900 }, width: 200, side: "left", left: 494 },
  // It fits nowhere, and lies over the menu as far as it must.
  { menu: { left: 150, right: 850 }, width: 400, side: "right", left: 592 },
])("a submenu lies on the $side of $menu", ({ menu, width, side, left }) => {
  const edges = { ...menu, top: 100, bottom: 400 };
  const trigger = { ...menu, top: 180, bottom: 208 };
  expect(placeFlyout(edges, trigger, { window, menu: { width, height: 200 } })).toEqual({
    side,
    left,
    top: 175,
    maxHeight: 576,
  });
});

test("the pointer heads for the submenu only on a way that leads there", () => {
  const flyout = { left: 300, right: 500, top: 100, bottom: 300 };
  const headsThere = (...points: [number, number][]) => {
    const trail = createPointerTrail();
    for (const [x, y] of points) trail.add({ x, y });
    return trail.headsFor(flyout, "right");
  };
  expect(headsThere([200, 110], [220, 130])).toBe(true);
  expect(headsThere([200, 110], [200, 140])).toBe(false);
  expect(headsThere([200, 110], [180, 130])).toBe(false);
  // Less than four pixels say nothing.
  expect(headsThere([200, 110], [202, 111])).toBe(false);
  expect(pointInTriangle(0, 0, 0, 0, 10, 0, 0, 10)).toBe(true);
  expect(pointInTriangle(6, 6, 0, 0, 10, 0, 0, 10)).toBe(false);
});
