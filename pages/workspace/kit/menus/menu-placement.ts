import type { MenuPoint } from "./menu-items.ts";

export interface Size {
  width: number;
  height: number;
}

export interface Place {
  left: number;
  top: number;
  maxHeight: number;
}

export type Edges = Pick<DOMRectReadOnly, "left" | "right" | "top" | "bottom">;

/** Holds a value between two bounds; where both can't be kept, the lower one is. */
export const between = (least: number, value: number, most: number) =>
  Math.max(least, Math.min(value, most));

interface MenuToPlace {
  window: Size;
  /** As large as its content wants to be. */
  menu: Size;
  /** Some menus never grow beyond a height of their own. */
  heightCap?: number | undefined;
  /** Where it lay before: a menu whose rows change stays where it is. */
  left?: number | undefined;
}

/** A context menu, at the pointer. */
export function placeAtPoint(
  point: MenuPoint,
  { window, menu, heightCap = Infinity, left }: MenuToPlace,
): Place {
  const maxHeight = Math.min(Math.max(180, window.height - 24), heightCap);
  const used = Math.min(menu.height, maxHeight);
  const fitsRight = point.x + 2 + menu.width <= window.width - 8;
  const first = fitsRight ? point.x + 2 : point.x - menu.width - 2;
  return {
    left: Math.max(8, left ?? first),
    top: between(12, point.y + 2, window.height - used - 12),
    maxHeight,
  };
}

interface Anchoring {
  above: boolean;
  end: boolean;
  /** How far before the anchor's edge the menu starts. */
  outdent?: number;
}

/** A menu of a button, below it or above it. */
export function placeAtAnchor(
  anchor: Edges,
  { above, end, outdent = 0 }: Anchoring,
  { window, menu, heightCap = Infinity, left }: MenuToPlace,
): Place {
  const natural = Math.min(menu.height, heightCap);
  const roomAbove = Math.max(0, anchor.top - 12);
  const roomBelow = Math.max(0, window.height - anchor.bottom - 12);
  const enough = Math.min(natural, 220);
  const opensAbove = above
    ? roomAbove >= enough || roomAbove >= roomBelow
    : roomBelow < enough && roomAbove > roomBelow;

  const available = opensAbove ? anchor.top - 18 : roomBelow;
  const free = natural <= available ? Math.max(240, window.height - 24) : Math.max(180, available);
  const maxHeight = Math.min(free, heightCap);
  const used = Math.min(natural, maxHeight);

  const first = end ? anchor.right - menu.width : anchor.left - outdent;
  return {
    left: between(8, left ?? first, window.width - menu.width - 8),
    top: opensAbove
      ? Math.max(12, anchor.top - used - 6)
      : Math.min(anchor.bottom + 6, window.height - used - 12),
    maxHeight,
  };
}

export type FlyoutSide = "left" | "right";

/** A submenu beside its menu: to the right where it fits, or fits no better on the left. */
export function placeFlyout(
  menu: Edges,
  trigger: Edges,
  { window, menu: flyout }: MenuToPlace,
): Place & { side: FlyoutSide } {
  const onRight = menu.right + 6;
  const onLeft = menu.left - 6 - flyout.width;
  const fitsRight = onRight + flyout.width <= window.width - 8;
  const fitsLeft = onLeft >= 8;
  const maxHeight = Math.max(180, window.height - 24);
  const used = Math.min(flyout.height, maxHeight);
  return {
    side: fitsRight || !fitsLeft ? "right" : "left",
    left: fitsRight ? onRight : fitsLeft ? onLeft : Math.max(8, window.width - flyout.width - 8),
    top: between(12, trigger.top - 5, window.height - used - 12),
    maxHeight,
  };
}
