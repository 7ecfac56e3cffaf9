interface Size {
  width: number;
  height: number;
}

export interface Anchor {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** Room between a menu and the edge of the window. */
const margin = 4;

/** Puts a menu below what it belongs to, or beside it, where the window has room for it. */
export function placeMenu(
  menu: Size,
  anchor: Anchor,
  view: Size,
  options: { beside: boolean; rightToLeft: boolean },
): { left: number; top: number } {
  const { beside, rightToLeft } = options;
  const across = beside
    ? [anchor.right, anchor.left - menu.width]
    : [anchor.left, anchor.right - menu.width];
  const down = beside ? [anchor.top] : [anchor.bottom, anchor.top - menu.height];
  return {
    left: firstThatFits(rightToLeft ? across.toReversed() : across, menu.width, view.width),
    top: firstThatFits(down, menu.height, view.height),
  };
}

function firstThatFits(places: readonly number[], length: number, room: number): number {
  const last = Math.max(margin, room - length - margin);
  const fits = places.find((place) => place >= margin && place <= last);
  return fits ?? Math.min(Math.max(places[0] ?? 0, margin), last);
}
