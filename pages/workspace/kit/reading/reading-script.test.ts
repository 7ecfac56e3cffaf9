import { expect, it, test } from "vitest";
import {
  dominantReadingScript,
  readingScriptRuns,
  scriptLanguageTag,
  textDirection,
  tokenPlainText,
} from "./reading-script.ts";

test.each([
  ["plain English, 123", [["plain English, 123", "latin", "und-Latn"]]],
  ["", [["", "latin", "und-Latn"]]],
  [
    "Hello 世界",
    [
      ["Hello ", "latin", "und-Latn"],
      ["世界", "han", "und-Hani"],
    ],
  ],
  [
    "Привет, world",
    [
      ["Привет, ", "cyrillic", "und-Cyrl"],
      ["world", "latin", "und-Latn"],
    ],
  ],
  [
    "漢字ですね",
    [
      ["漢字", "han", "ja"],
      ["ですね", "japanese", "ja"],
    ],
  ],
  [
    "123 αβγ",
    [
      ["123 ", "common", "und"],
      ["αβγ", "greek", "el"],
    ],
  ],
  // A vowel sign belongs to the letter before it, an emoji to nobody.
  ["नमस्ते 😀", [["नमस्ते 😀", "devanagari", "und-Deva"]]],
])("splits %j by writing system", (text, runs) => {
  expect(readingScriptRuns(text).map(({ text, script, lang }) => [text, script, lang])).toEqual(
    runs,
  );
});

test.each([
  ["日本語のテキスト and word", "japanese", "ja"],
  ["Mostly English words with かな", "latin", "und-Latn"],
  ["«Да», OK", "cyrillic", "und-Cyrl"],
  ["— … —", undefined, "und"],
])("finds the main writing system of %j", (text, script, lang) => {
  expect(dominantReadingScript(text)).toEqual({
    dir: "auto",
    lang,
    ...(script && { "data-reading-script": script }),
  });
});

test.each([
  ["han", "zh-Hant", "zh-Hant"],
  ["han", "en", undefined],
  ["cyrillic", "ru-RU", "ru-RU"],
  ["cyrillic", "und", undefined],
  ["cyrillic", "not a tag", undefined],
])("takes the language around %s text, %j, where it fits", (script, tag, expected) => {
  expect(scriptLanguageTag(script, tag)).toBe(expected);
});

test.each([
  ["12 שלום", "rtl"],
  ["12", "auto"],
  ["\u200fabc", "rtl"],
  ["a שלום", "ltr"],
])("reads the direction of %j", (text, direction) => {
  expect(textDirection(text)).toBe(direction);
});

it("reads Markdown without code and formulas", () => {
  const tokens = [
    { type: "strong", text: "**x**", tokens: [{ type: "text", text: "bold " }] },
    { type: "codespan", text: "code" },
    { type: "mathBlock", text: "x^2" },
    { type: "html", text: "<b>raw</b>" },
  ];
  expect(tokenPlainText(tokens)).toBe("bold raw");
});
