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

/** Texts are compared in pieces of this length first: a letter in a book is found as fast as in a line. */
const pieceLength = 4096;

function commonStart(one: string, other: string): number {
  const shorter = Math.min(one.length, other.length);
  let at = 0;
  while (at < shorter && other.startsWith(one.slice(at, at + pieceLength), at)) at += pieceLength;
  at = Math.min(at, shorter);
  while (at < shorter && one[at] === other[at]) at += 1;
  return at;
}

function commonEnd(one: string, other: string, most: number): number {
  let length = 0;
  const piece = () => one.slice(one.length - length - pieceLength, one.length - length);
  while (length + pieceLength <= most && other.endsWith(piece(), other.length - length)) {
    length += pieceLength;
  }
  while (length < most && one.at(-1 - length) === other.at(-1 - length)) length += 1;
  return length;
}

/** The smallest change that makes one text out of another. */
export function changeBetween(before: string, now: string): TextChange {
  const at = commonStart(before, now);
  const kept = commonEnd(before, now, Math.min(before.length, now.length) - at);
  const removed = before.length - kept - at;
  return { at, removed, inserted: now.slice(at, now.length - kept) };
}
