import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createI18n } from "@zundra/localization/i18n";
import { ZundraStrings } from "@zundra/localization/strings";
import { programFolder } from "@zundra/system/program-folder";

const catalogFolder = join(programFolder, "dist", "main", "locales");

const i18n = createI18n({
  strings: ZundraStrings,
  readCatalog: (id) => readFileSync(join(catalogFolder, `${id}.json`), "utf8"),
  onProblem: (error, id) => console.error(`The texts for "${id}" can't be used:`, error),
});

/** What the main process says itself: menus, dialogs, notices and errors. */
export const { t, getLanguage, isLanguagePreference } = i18n;

/** English where the catalogue of the chosen language can't be used. */
export const languageOfTexts = ZundraStrings.getLanguage;

/** `preferred` are the system's languages, which count when the preference is "system". */
export function setLanguage(preference: string, preferred: readonly string[]): void {
  i18n.setLanguage(preference, preferred);
}
