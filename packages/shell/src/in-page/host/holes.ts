import type { Area } from "./messages.ts";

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

/** Shows all of an element but `hole`, and of that what is `covered`. Clicks go the same way. */
export function pathAround(hole: Area, covered: readonly Area[]): string {
  let open = [hole];
  for (const area of covered) open = open.flatMap((piece) => without(piece, area));
  const whole = "M-9 -9H99999V99999H-9Z";
  const pieces = open.map(({ x, y, width, height }) => `M${x} ${y}h${width}v${height}h${-width}Z`);
  return `path(evenodd, "${[whole, ...pieces].join("")}")`;
}
