import type { MenuPoint } from "./menu-items.ts";
import type { Edges, FlyoutSide } from "./menu-placement.ts";

/** Whether a point lies inside a triangle or on its edge. */
export function pointInTriangle(
  x: number,
  y: number,
  ax: number,
  ay: number,
  bx: number,
  by: number,
  cx: number,
  cy: number,
): boolean {
  const side = (x1: number, y1: number, x2: number, y2: number) =>
    (x - x2) * (y1 - y2) - (x1 - x2) * (y - y2);
  const sides = [side(ax, ay, bx, by), side(bx, by, cx, cy), side(cx, cy, ax, ay)];
  return !(sides.some((value) => value < 0) && sides.some((value) => value > 0));
}

/**
 * Follows the pointer over a menu, to tell a way across other items to the open flyout from a
 * choice of one of them.
 */
export function createPointerTrail() {
  let previous: MenuPoint | undefined;
  let current: MenuPoint | undefined;

  return {
    add(point: MenuPoint) {
      if (current && Math.hypot(point.x - current.x, point.y - current.y) < 4) return;
      previous = current;
      current = point;
    },

    headsFor(flyout: Edges, side: FlyoutSide): boolean {
      if (!previous || !current) return false;
      const towards = side === "right" ? current.x - previous.x : previous.x - current.x;
      const edge = side === "right" ? flyout.left : flyout.right;
      const { x, y } = previous;
      return (
        towards > 0.5 &&
        pointInTriangle(current.x, current.y, x, y, edge, flyout.top - 10, edge, flyout.bottom + 10)
      );
    },
  };
}
