import { fold } from "./search-documents.ts";

/** Ligatures and full-width letters and digits, as UTF-8: folded they are plain ones. */
const otherForms = /\xef(?:\xac[\x80-\x86]|\xbc[\x90-\x99\xa1-\xba]|\xbd[\x81-\x9a])/;
const encodedFileName = /(?:file:\/\/|sandbox:)[^\s)]*%[c-f]/i;

/**
 * Makes the test whether a chat's file can hold all the terms at all. Most can't, and to parse them all
 * would take ten times as long. Only letters and digits count, since links, marks and escapes can stand
 * between them; a word that only comes together when something inside it is left out isn't seen.
 */
export function wordTest(terms: readonly string[]): (json: Buffer) => boolean {
  const words = new Set(terms.flatMap((term) => term.match(/[\p{L}\p{N}]+/gu) ?? []));
  const plainWords = [...words].filter((word) => /^\w+$/.test(word));
  const otherWords = [...words].filter((word) => !plainWords.includes(word));
  return (json) => {
    const bytes = json.toString("latin1");
    const lowerCase = bytes.toLowerCase();
    if (!plainWords.every((word) => lowerCase.includes(word)) && !otherForms.test(bytes))
      return false;
    if (otherWords.length === 0) return true;
    const text = fold(json.toString());
    return otherWords.every((word) => text.includes(word)) || encodedFileName.test(text);
  };
}
