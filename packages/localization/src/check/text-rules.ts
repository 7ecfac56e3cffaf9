import { words } from "./by-language.ts";
import { scriptProblem } from "./scripts.ts";
import { sentenceEndProblem } from "./sentence-ends.ts";

const placeholders = (text: string) => (text.match(/\{\w+\}/g) ?? []).toSorted().join(" ");
const count = (text: string, part: string) => text.split(part).length - 1;
const edges = (text: string) => [/^\s/.test(text), /\s$/.test(text)].join(" ");
const separators = (text: string) => text.match(/(?:^| )·/g)?.length;

/** What a text needs to work at all, whatever the language. */
export function formProblems(english: string, text: string): string[] {
  const problems: string[] = [];
  if (text === "") problems.push("is empty");
  const expected = placeholders(english);
  if (placeholders(text) !== expected) {
    problems.push(expected ? `should hold ${expected} as often as English` : "holds a placeholder");
  }
  if (/[{}]/.test(text.replace(/\{\w+\}/g, ""))) problems.push("holds a stray brace");
  if (count(text, "\n") !== count(english, "\n") || /[\t\r]/.test(text)) {
    problems.push("should have the line breaks of the English text, and no tabs");
  }
  return problems;
}

/** The values of a text's numbers in any script, but for 1, which may be said in words. */
function numbers(text: string): string {
  const digits = text.replace(/\{\w+\}/g, " ").replace(/\p{Nd}/gu, (digit) => {
    const code = digit.codePointAt(0) ?? 0;
    // The ten digits of a script stand in a row that starts at a multiple of 16, in India's at 6 more.
    const start = code >= 0x900 && code < 0xe00 ? 6 : 0;
    return String((code & 0xf) - start);
  });
  return (digits.match(/\d+/g) ?? [])
    .filter((number) => number !== "1")
    .toSorted()
    .join(" ");
}

const ownDigits = words("bn fa ne");
const bothDigits = words("mr my");
const nonJoiners = words("fa kn ml te");
const joiners = words("mr si");
const unseen = /[\u00A0\u00AD\u061C\u200B\u200E\u200F\u202A-\u202F\u2066-\u2069\uFEFF]/u;

function characterProblem(language: string, text: string) {
  if (unseen.test(text)) return "holds an invisible or unbreakable character";
  if (text.includes("\u200C") && !nonJoiners.has(language)) return "holds a zero-width non-joiner";
  if (text.includes("\u200D") && !joiners.has(language)) return "holds a zero-width joiner";
  if (ownDigits.has(language)) {
    // A number that touches a Latin name or unit belongs to it: 2FA, SHA-256.
    if (/(?<![\p{L}\d-])\d+(?![\p{L}\d])/u.test(text)) return "should use its own digits";
  } else if (/(?!\d)\p{Nd}/u.test(text) && !bothDigits.has(language)) {
    return "should use the digits 0–9";
  }
  // Bengali keeps both forms of three of its letters.
  if (language !== "bn" && text !== text.normalize("NFC")) return "isn’t in composed form (NFC)";
  return undefined;
}

/** How the text is set: spaces, dots, dashes, numbers and the name of the program. */
function typographyProblem(english: string, text: string) {
  if (edges(text) !== edges(english)) return "should begin and end with a space as English does";
  if (separators(text) !== separators(english)) return "should have “·” as often as English";
  if (text.includes("…") !== english.includes("…")) return "should have “…” where English has it";
  if (count(text, "...") !== count(english, "...")) return "should use “…” for three dots";
  const ranges = count(english, "–");
  if (count(text, "–") < ranges || count(text, "–") > ranges + count(english, "—")) {
    return "should have “–” as often as English";
  }
  if (count(text, "Zundra") !== count(english, "Zundra")) return "should name Zundra as often";
  // Round the clock is said in many ways.
  if (!english.includes("24/7") && numbers(text) !== numbers(english)) {
    return "should have the numbers of the English text";
  }
  return undefined;
}

/** How a language writes; only a text that was accepted as it is may differ. */
export function writingProblems(
  language: string,
  key: string,
  english: string,
  text: string,
): string[] {
  const problems = [
    characterProblem(language, text),
    typographyProblem(english, text),
    sentenceEndProblem(language, english, text),
    scriptProblem(language, key, english, text),
  ];
  return problems.filter((problem) => problem !== undefined);
}
