import type { Rectangle } from "@zundra/shell/desktop-shell";

const defaultSize = { width: 1240, height: 850 };
export const minimumSize = { width: 680, height: 560 };

/** Taken for the display while the system reports none. */
const fallbackArea: Rectangle = { x: 0, y: 0, width: 1440, height: 900 };

export function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(Math.max(value, lowest), highest);
}

/** The width nearest to `width` that a window may have in the area. */
export function limitedWidth(width: number, areaWidth: number): number {
  return Math.round(clamp(width, Math.min(minimumSize.width, areaWidth), areaWidth));
}

function limitedHeight(height: number, areaHeight: number): number {
  return Math.round(clamp(height, Math.min(minimumSize.height, areaHeight), areaHeight));
}

/** A window of this size, as far as the area allows it, in the middle of it. */
export function standardBounds(area: Rectangle, size = defaultSize): Rectangle {
  const width = limitedWidth(size.width, area.width);
  const height = limitedHeight(size.height, area.height);
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  };
}

/**
 * Where a window opens so that the user can reach it: where it was, as far as that lies on a display,
 * else in the middle of the primary one, which is the first.
 */
export function visibleWindowBounds(
  saved: Rectangle | undefined,
  workAreas: readonly Rectangle[],
): Rectangle {
  const [primary = fallbackArea] = workAreas;
  if (!saved) return standardBounds(primary);
  const area = workAreas.find((area) => liesOn(saved, area)) ?? primary;
  const width = limitedWidth(saved.width, area.width);
  const height = limitedHeight(saved.height, area.height);
  return {
    x: Math.round(clamp(saved.x, area.x, area.x + area.width - width)),
    y: Math.round(clamp(saved.y, area.y, area.y + area.height - height)),
    width,
    height,
  };
}

/** Whether more than a corner of the window is to be seen there. */
function liesOn(window: Rectangle, area: Rectangle): boolean {
  const { width, height } = overlap(window, area);
  return width > 40 && height > 40;
}

/** The work area of the display that shows most of the window. */
export function matchingWorkArea(window: Rectangle, workAreas: readonly Rectangle[]): Rectangle {
  const shown = (area: Rectangle) => {
    const { width, height } = overlap(window, area);
    return Math.max(width, 0) * Math.max(height, 0);
  };
  return workAreas.toSorted((a, b) => shown(b) - shown(a))[0] ?? fallbackArea;
}

/** How far two rectangles share their place, in each direction; negative when they don't. */
function overlap(a: Rectangle, b: Rectangle): { width: number; height: number } {
  return {
    width: Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x),
    height: Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y),
  };
}
