/** The code of a character in the place of what nobody sees. */
export const markCode = (mark: string): string =>
  `\\u${(mark.codePointAt(0) ?? 0).toString(16).padStart(4, "0")}`;

/** They turn all letters after them, so that an "exe" reads like a "jpg". Names in Hebrew and Arabic need none. */
const turningMarks = /[\u202A-\u202E]/g;

/** A name, or other words that may come from anybody, with what would turn their letters as visible codes. */
export const withVisibleMarks = (text: string): string => text.replace(turningMarks, markCode);
