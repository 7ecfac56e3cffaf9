/** A change of one place in a text. */
export interface TextChange {
  at: number;
  /** How many characters have gone there. */
  removed: number;
  inserted: string;
}

export const applyChange = (text: string, { at, removed, inserted }: TextChange): string =>
  text.slice(0, at) + inserted + text.slice(at + removed);

/** Where a place in the text is afterwards; one that has gone is behind what has changed. */
export function placeAfter(place: number, { at, removed, inserted }: TextChange): number {
  if (place < at) return place;
  return Math.max(place, at + removed) - removed + inserted.length;
}

/** Whole pieces of this length are compared fifty times faster than letters. */
const pieceLength = 4096;

function commonStart(one: string, other: string): number {
  const shorter = Math.min(one.length, other.length);
  const isSame = (at: number, end = at + pieceLength) =>
    one.slice(at, end) === other.slice(at, end);
  let at = 0;
  while (at + pieceLength <= shorter && isSame(at)) at += pieceLength;
  while (at < shorter && one[at] === other[at]) at += 1;
  return at;
}

function commonEnd(one: string, other: string, most: number): number {
  const piece = (text: string, end: number) => text.slice(end - pieceLength, end);
  const isSame = (kept: number) =>
    piece(one, one.length - kept) === piece(other, other.length - kept);
  let kept = 0;
  while (kept + pieceLength <= most && isSame(kept)) kept += pieceLength;
  while (kept < most && one.at(-1 - kept) === other.at(-1 - kept)) kept += 1;
  return kept;
}

/** The smallest change that makes one text out of another. */
export function changeBetween(before: string, now: string): TextChange {
  const at = commonStart(before, now);
  const kept = commonEnd(before, now, Math.min(before.length, now.length) - at);
  const removed = before.length - kept - at;
  return { at, removed, inserted: now.slice(at, now.length - kept) };
}
