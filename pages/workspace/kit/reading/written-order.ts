import { markCode } from "../../facts/visible-marks.ts";

/** They join letters or choose the form of the one before, in scripts and emoji that need it. */
const joiner = String.raw`[\u034F\u200C\u200D\u180B-\u180D\uFE00-\uFE0F\u{E0100}-\u{E01EF}]`;

/** Characters that no reader sees as they are, or that make a text read otherwise than it is carried out. */
const misleading = new RegExp(
  [
    // Control characters, and line breaks that pages don't show.
    String.raw`\r(?!\n)|[^\t\n\r -\u007E\u00A0-\u{10FFFF}]|[\u2028\u2029]`,
    // Marks of direction and width, and a sign that looks like a blank.
    String.raw`(?!${joiner})\p{Default_Ignorable_Code_Point}|\u2800`,
    // Where there is nothing to join, joiners only hide. "1" and others can become a key.
    String.raw`(?<=^|[\0-\u007F\s])${joiner}(?!\u20E3)`,
    // Blanks that fill line after line, as plain ones can't.
    String.raw`(?<=\s{4})[^\S\t\n\r ]`,
    // Accents that pile up over other lines.
    String.raw`(?<=\p{M}{4})\p{M}`,
  ].join("|"),
  "gu",
);

/** A command, an address or a name with a visible code in the place of each misleading character. */
export function inWrittenOrder(text: string): string {
  return text.replace(misleading, markCode);
}
