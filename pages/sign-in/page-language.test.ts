import { expect, test } from "vitest";
import { cleanLanguage, loadTexts } from "./page-language.ts";

test.each<[unknown, readonly string[], string]>([
  [undefined, ["fr-CA", "en"], "fr"],
  ["system", ["nn", "tl-PH"], "fil"],
  ["xx", ["fr"], "en"],
  ["pt_BR", ["de-AT"], "de"],
  ["a".repeat(17), ["pt_BR"], "pt-BR"],
  [" ar ", ["en"], "ar"],
  [null, [], "en"],
])("a request for %j in a browser that speaks %j gives %s", async (requested, browser, id) => {
  const { language } = await loadTexts(cleanLanguage(requested), browser);
  expect(language.id).toBe(id);
});

test("what a translation lacks, or all of it when it can't be loaded, is English", async () => {
  const { text } = await loadTexts("de", [], async () => ({ title: "Anmelden", soon: "" }));
  expect([text("title"), text("soon"), text("openApp")]).toEqual([
    "Anmelden",
    "Soon",
    "Open Zundra",
  ]);
  const failed = await loadTexts("de", [], () => Promise.reject(new Error("offline")));
  expect([failed.language.id, failed.text("soon")]).toEqual(["de", "Soon"]);
});
