/** Free at both ends of the track, so that the thumb never leaves it; in pixels. */
const margin = 10;

/** How far along the track a position lies: from 0 to 1, in the middle when it is the only one. */
export const shareOf = (position: number, last: number): string =>
  (last === 0 ? 0.5 : position / last).toFixed(4);

/** The position nearest to a place on the track; nothing where there is no choice. */
export function positionAt(x: number, width: number, last: number): number | undefined {
  if (width <= 0 || last === 0) return undefined;
  const share = (x - margin) / Math.max(1, width - 2 * margin);
  return Math.round(Math.max(0, Math.min(share, 1)) * last);
}

/** Where a key leads; nothing for a key that moves no slider. */
export function positionForKey(
  key: string,
  position: number,
  last: number,
  rightToLeft: boolean,
): number | undefined {
  const step = rightToLeft ? -1 : 1;
  switch (key) {
    case "ArrowDown":
      return position - 1;
    case "ArrowUp":
      return position + 1;
    case "ArrowLeft":
      return position - step;
    case "ArrowRight":
      return position + step;
    case "Home":
      return 0;
    case "End":
      return last;
    default:
      return undefined;
  }
}
