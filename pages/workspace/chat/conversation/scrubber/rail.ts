interface Span {
  top: number;
  bottom: number;
}

/** The turn that lies at a height of the rail: they share its length evenly. */
export function tickAt(position: number, { top, bottom }: Span, count: number): number {
  const place = Math.min(Math.max(position, top), bottom) - top;
  const index = Math.round((place / Math.max(1, bottom - top)) * (count - 1));
  return Math.min(Math.max(index, 0), count - 1);
}

/** Where a card stands beside its tick; it keeps near the rail. */
export const cardTop = (tickMiddle: number, railHeight: number): number =>
  Math.round(Math.min(Math.max(tickMiddle - 54, -28), Math.max(-28, railHeight - 84)));

/** In pixels: how high the rail gets, and how near two marks may come to each other. */
const [highest, nearest] = [320, 4];

/** Of so many ticks one shows. */
export const ticksPerMark = (count: number): number => Math.ceil((count * nearest) / highest);
