import { expect, test } from "vitest";
import { isLanguagePreference, languages, resolveLanguage } from "./languages.ts";

test.each([
  ["system", ["fr-CA", "en-US"], "fr"],
  ["system", [], "en"],
  ["system", ["zh_TW"], "zh-Hant"],
  ["system", ["zh-SG"], "zh-Hans"],
  ["system", ["zh-Hans-HK"], "zh-Hant"],
  ["system", ["zh-hans"], "zh-Hans"],
  ["system", ["pt-AO"], "pt-PT"],
  ["system", ["pt-CV"], "pt-BR"],
  ["system", ["nb-NO"], "nb"],
  ["system", ["no"], "nb"],
  ["system", ["fil-PH"], "fil"],
  ["system", ["tl"], "fil"],
  ["system", ["sr-Latn-RS"], "sr"],
  ["system", ["", "not a tag", 7, "ja-JP"], "ja"],
  ["system", ["yue-HK", "ko"], "ko"],
  ["system", [`de-x${"-a".repeat(1000)}`, "ko"], "ko"],
  ["de", ["fr"], "de"],
  ["tlh", ["fr"], "en"],
  [undefined, ["fr"], "fr"],
])("the preference %s with the system languages %j gives %s", (preference, system, id) => {
  expect(resolveLanguage(preference, system).id).toBe(id);
});

test("a preference is exactly “system” or the id of a language", () => {
  expect(["system", "zh-Hans"].every(isLanguagePreference)).toBe(true);
  expect(["zh-hans", "", 3, undefined].some(isLanguagePreference)).toBe(false);
});

test("four of the sixty languages are written from right to left", () => {
  const rightToLeft = languages.filter(({ direction }) => direction === "rtl");
  expect(languages).toHaveLength(60);
  expect(rightToLeft.map(({ id }) => id)).toEqual(["ar", "he", "fa", "ur"]);
});
