import { fold } from "./search-documents.ts";

/**
 * Characters that stand for plain letters and digits, as in "CO₂", "x²" and "Ⅳ" or in ligatures, bold and
 * full-width text: their first bytes in UTF-8.
 */
const otherForms =
  /\xc2[\xaa\xb2\xb3\xb9\xba\xbc-\xbe]|\xe2(?:\x81[\xb0-\xbf]|\x82[\x80-\x9f]|[\x84\x85\x91-\x93])|\xe3[\x88-\x8f]|\xef[\xac\xbc\xbd]|\xf0\x9d/;
const encodedFileName = /(?:file:\/\/|sandbox:)[^\s)]*%[c-f]/i;

/**
 * Makes the test whether a chat's file can hold all the terms at all. Most can't, and to parse them all
 * would take ten times as long. Only letters and digits count, since links, marks and escapes can stand
 * between them; a word that only comes together when something inside it is left out isn't seen.
 */
export function wordTest(terms: readonly string[]): (json: Buffer) => boolean {
  const words = [...new Set(terms.flatMap((term) => term.match(/[\p{L}\p{N}]+/gu) ?? []))];
  const arePlain = words.every((word) => /^\w+$/.test(word));
  return (json) => {
    if (arePlain) {
      const bytes = json.toString("latin1");
      const lowerCase = bytes.toLowerCase();
      if (words.every((word) => lowerCase.includes(word))) return true;
      if (!otherForms.test(bytes)) return false;
    }
    const text = fold(json.toString());
    return words.every((word) => text.includes(word)) || encodedFileName.test(text);
  };
}
