/**
 * Characters that no reader sees, or that make a text read in another order than it is carried out:
 * control characters, line breaks that pages don't show, marks of direction and width, and signs
 * that look like a blank.
 */
const misleading =
  /\r(?!\n)|[^\t\n\r -\u007E\u00A0-\u{10FFFF}]|[\u00AD\u061C\u115F\u1160\u180E\u200B\u200E\u200F\u2028-\u202E\u2060-\u206F\u2800\u3164\uFEFF\uFFA0\u{E0000}-\u{E007F}]/gu;

/** A command, an address or a name with a visible code in the place of each misleading character. */
export function inWrittenOrder(text: string): string {
  return text.replace(
    misleading,
    (mark) => `\\u${(mark.codePointAt(0) ?? 0).toString(16).padStart(4, "0")}`,
  );
}
