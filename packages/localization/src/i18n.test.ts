import { expect, test, vi } from "vitest";
import { createI18n } from "./i18n.ts";
import { createStrings } from "./strings.ts";

function setUp(files: Record<string, string>) {
  const readCatalog = vi.fn<(id: string) => string>((id) => {
    const file = files[id];
    if (file === undefined) throw new Error("no such file");
    return file;
  });
  const onProblem = vi.fn<(error: unknown, id: string) => void>();
  const i18n = createI18n({ strings: createStrings(), readCatalog, onProblem });
  return { i18n, readCatalog, onProblem };
}

test("a language is read once and kept for later switches", () => {
  const { i18n, readCatalog } = setUp({ de: `{"common.cancel":"Abbrechen"}` });
  for (const preference of ["de", "en", "system"]) i18n.setLanguage(preference, ["de-AT"]);
  expect(i18n.t("common.cancel")).toBe("Abbrechen");
  expect(readCatalog).toHaveBeenCalledOnce();
});

test.each([
  ["missing", {}],
  ["cut off", { fr: `{"common.cancel":"Ann` }],
  ["no object", { fr: "[]" }],
  ["without texts", { fr: `{"common.cancel":5}` }],
])("a catalogue that is %s leaves the texts English", (_, files) => {
  const { i18n, onProblem } = setUp({ de: `{"common.cancel":"Abbrechen"}`, ...files });
  i18n.setLanguage("de");
  i18n.setLanguage("fr");
  expect(i18n.t("common.cancel")).toBe("Cancel");
  expect(i18n.t("usage.turnCount", { count: 0 })).toBe("0 turns");
  expect(i18n.getLanguage()).toBe("fr");
  expect(onProblem).toHaveBeenCalledExactlyOnceWith(expect.any(Error), "fr");
});
