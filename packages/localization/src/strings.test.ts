import { expect, test, vi } from "vitest";
import { createStrings, createTranslator } from "./strings.ts";

test.each([
  ["usage.turnCount", { count: 1 }, "1 turn"],
  ["usage.turnCount", { count: 1234 }, "1,234 turns"],
  ["usage.turnCount", { count: "1234" }, "1234 turns"],
  ["usage.turnCount", undefined, "{count} turns"],
  ["window.title", { title: "{count} $& Report" }, "{count} $& Report — Zundra"],
  ["chat.branchTitle", { title: null }, " (branch)"],
  ["no.such.key", { title: "x" }, "no.such.key"],
  ["constructor", undefined, "constructor"],
])("%s with %j reads “%s” in English", (key, parameters, text) => {
  expect(createTranslator()(key, parameters)).toBe(text);
});

test("a catalogue's own texts hold, and English fills its gaps", () => {
  const t = createTranslator("de", {
    "common.close": "",
    "usage.turnCount": { other: "{count} Züge" },
    "usage.callCount": { one: "{count} Aufruf", other: "{count} Aufrufe" },
  });
  expect(t("common.close")).toBe("");
  expect(t("usage.turnCount", { count: 1 })).toBe("1 Züge");
  expect(t("usage.callCount", { count: 1234.5678 })).toBe("1.234,568 Aufrufe");
  expect(t("common.cancel")).toBe("Cancel");
});

test("listeners hear of a new language once, and never of a new catalogue alone", () => {
  const strings = createStrings();
  const { t } = strings;
  const heard = vi.fn<() => string>(() => t("common.cancel"));
  const stop = strings.subscribe(heard);
  strings.subscribe(heard);

  strings.setLanguage("fr", { "common.cancel": "Annuler" });
  expect(heard.mock.results).toEqual([{ type: "return", value: "Annuler" }]);

  strings.setLanguage("fr", { "common.cancel": "Abandonner" });
  expect(t("common.cancel")).toBe("Abandonner");
  stop();
  strings.setLanguage("en");
  expect(strings.getLanguage()).toBe("en");
  expect(heard).toHaveBeenCalledOnce();
});
