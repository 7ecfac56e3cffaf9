import { isLanguagePreference, type Language } from "@zundra/localization/languages";
import { readStoredWord, storeWord } from "../settings/stored-settings.ts";

/** "system", or the id of a language. */
export const readStoredLanguage = (): string =>
  readStoredWord("language", isLanguagePreference) ?? "system";

export const storeLanguage = (preference: string): void => storeWord("language", preference);

export function applyLanguageToDocument(
  { id, direction, script }: Language,
  root: HTMLElement = document.documentElement,
): void {
  root.lang = id;
  root.dir = direction;
  root.dataset.script = script;
}

/** The languages that the user's system prefers, the best first. */
export function systemLanguages(): readonly string[] {
  const { languages, language } = navigator;
  return languages?.length > 0 ? languages : [language || "en"];
}

export const documentLanguage = (): string => document.documentElement.lang || "en";
