import type { PausingWork } from "@zundra/system/steps";
import { fold } from "@zundra/protocol/chat-search/search-documents";

/**
 * Characters that stand for plain letters and digits, as in "CO₂", "x²" and "Ⅳ" or in ligatures, bold and
 * full-width text: their first bytes in UTF-8.
 */
const otherForms =
  /\xc2[\xaa\xb2\xb3\xb9\xba\xbc-\xbe]|\xe2(?:\x81[\xb0-\xbf]|\x82[\x80-\x9f]|[\x84\x85\x91-\x93])|\xe3[\x88-\x8f]|\xef[\xac\xbc\xbd]|\xf0\x9d/;
const encodedFileName = /(?:file:\/\/|sandbox:)[^\s)]*%[c-f]/i;

const partBytes = 64 * 1024;
/** The longest word of a search, so that none is missed between two parts. */
const overlapBytes = 2048;

/**
 * Makes the test whether a chat's texts can hold all the terms at all. Most can't, and to parse them all
 * would take ten times as long. Only letters and digits count, since links, marks and escapes can stand
 * between them; a word that only comes together when something inside it is left out isn't seen.
 */
export function wordTest(
  terms: readonly string[],
): (texts: readonly Buffer[]) => PausingWork<boolean> {
  const words = [...new Set(terms.flatMap((term) => term.match(/[\p{L}\p{N}]+/gu) ?? []))];
  const arePlain = words.every((word) => /^\w+$/.test(word));
  return function* (texts) {
    const missing = new Set(words);
    const remove = (text: string) => {
      for (const word of missing) if (text.includes(word)) missing.delete(word);
    };
    for (const part of partsOf(texts)) {
      if (missing.size === 0) break;
      const bytes = arePlain ? part.toString("latin1") : "";
      remove(bytes.toLowerCase());
      if (missing.size > 0 && (!arePlain || otherForms.test(bytes))) {
        const text = fold(part.toString());
        if (encodedFileName.test(text)) return true;
        remove(text);
      }
      yield;
    }
    return missing.size === 0;
  };
}

function* partsOf(texts: readonly Buffer[]): Generator<Buffer, void, void> {
  for (const text of texts) {
    for (let start = 0; start < text.length; start += partBytes) {
      yield text.subarray(Math.max(0, start - overlapBytes), start + partBytes);
    }
  }
}
