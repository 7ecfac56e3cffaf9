import { byLanguage } from "./by-language.ts";

/** What ends a sentence where it isn't a full stop. Thai ends it with nothing. */
const fullStops = byLanguage({
  am: "።",
  "bn hi ne pa": "।",
  km: "។",
  my: "။",
  ur: "۔",
  "ja zh-Hans zh-Hant": "。",
  th: "",
});

const questionMarks = byLanguage({
  "ar fa ur": "؟",
  el: ";",
  "ja zh-Hans zh-Hant": "？",
  my: "။",
});

const anyEnd = /[.?!;።।។။۔。؟？！]$/u;

/** A translation ends as its English does, with the language's own mark. */
export function sentenceEndProblem(language: string, english: string, text: string) {
  if (text === english || english.endsWith("...")) return undefined;
  if (english.endsWith("?")) {
    const mark = questionMarks.get(language) ?? "?";
    if (!text.endsWith(mark)) return `should end in “${mark}”`;
    if (language === "es" && !text.includes("¿")) return "should open the question with “¿”";
    return undefined;
  }
  const mark = english.endsWith(".") ? (fullStops.get(language) ?? ".") : "";
  if (mark) return text.endsWith(mark) ? undefined : `should end in “${mark}”`;
  return anyEnd.test(text) ? "should end without a mark" : undefined;
}
