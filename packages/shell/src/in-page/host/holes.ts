import type { Area, CoveredArea } from "./messages.ts";

/** What is left of `area` without `taken`, in pieces that don't lie over each other. */
function without(area: Area, taken: Area): Area[] {
  const left = Math.max(area.x, taken.x);
  const top = Math.max(area.y, taken.y);
  const right = Math.min(area.x + area.width, taken.x + taken.width);
  const bottom = Math.min(area.y + area.height, taken.y + taken.height);
  if (left >= right || top >= bottom) return [area];
  const end = { x: area.x + area.width, y: area.y + area.height };
  return [
    { x: area.x, y: area.y, width: area.width, height: top - area.y },
    { x: area.x, y: top, width: left - area.x, height: bottom - top },
    { x: right, y: top, width: end.x - right, height: bottom - top },
    { x: area.x, y: bottom, width: area.width, height: end.y - bottom },
  ].filter(({ width, height }) => width > 0 && height > 0);
}

const isIn = (area: Area, other: Area) => without(area, other).length === 0;
const isApart = (area: Area, other: Area) => without(area, other)[0] === area;

/** What lies outside of an area's round corners, as far as it is in the hole and nothing else is above it. */
function corners(area: CoveredArea, hole: Area, covered: readonly Area[]): string[] {
  const { x, y, width, height, radius: r = 0 } = area;
  if (r <= 0 || 2 * r > Math.min(width, height)) return [];
  const others = covered.filter((other) => other !== area);
  const open = [];
  for (const [left, dx] of [
    [x, r],
    [x + width, -r],
  ] as const) {
    for (const [top, dy] of [
      [y, r],
      [y + height, -r],
    ] as const) {
      // The upper corners of the hole itself lie below a bar.
      if (area === hole && dy > 0) continue;
      const corner = {
        x: Math.min(left, left + dx),
        y: Math.min(top, top + dy),
        width: r,
        height: r,
      };
      if (!isIn(corner, hole) || !others.every((other) => isApart(corner, other))) continue;
      const turn = dx === dy ? 0 : 1;
      open.push(`M${left} ${top}h${dx}A${r} ${r} 0 0 ${turn} ${left} ${top + dy}Z`);
    }
  }
  return open;
}

/** What is left to see of an area below others. */
export function openParts(area: Area, covered: readonly Area[]): Area[] {
  let open = [area];
  for (const other of covered) open = open.flatMap((piece) => without(piece, other));
  return open;
}

/** Shows all of an element but `hole`, and of that what is `covered`. Clicks go the same way. */
export function pathAround(hole: CoveredArea, covered: readonly CoveredArea[]): string {
  const whole = "M-9 -9H99999V99999H-9Z";
  const pieces = openParts(hole, covered).map(
    ({ x, y, width, height }) => `M${x} ${y}h${width}v${height}h${-width}Z`,
  );
  const round = [hole, ...covered].flatMap((area) => corners(area, hole, covered));
  return `path(evenodd, "${[whole, ...pieces, ...round].join("")}")`;
}
