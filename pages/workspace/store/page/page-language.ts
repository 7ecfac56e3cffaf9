import type { LanguageCatalog } from "@zundra/localization/catalog";
import { type Language, resolveLanguage } from "@zundra/localization/languages";
import { loadLanguageCatalog } from "@zundra/localization/page-catalogs";
import { setLanguage } from "@zundra/localization/strings";
import {
  applyLanguageToDocument,
  readStoredLanguage,
  storeLanguage,
  systemLanguages,
} from "./language-preference.ts";

type LoadCatalog = (language: Language) => Promise<LanguageCatalog>;

/** Gets the texts of the language that a preference leads to, also to have them at hand later. */
export const loadPreferredCatalog = (preference: string): Promise<LanguageCatalog> =>
  loadLanguageCatalog(resolveLanguage(preference, systemLanguages()));

function speak(language: Language, catalog: LanguageCatalog): void {
  applyLanguageToDocument(language);
  setLanguage(language.id, language.id === "en" ? undefined : catalog);
}

/**
 * Lets the page speak the language of last time before anything is drawn. Where its texts can't be
 * had the page begins in English; who follows the language then tells the user.
 */
export async function speakStoredLanguage(load: LoadCatalog = loadLanguageCatalog): Promise<void> {
  const language = resolveLanguage(readStoredLanguage(), systemLanguages());
  try {
    speak(language, await load(language));
  } catch {
    // The page speaks English already.
  }
}

export interface LanguageFollower {
  /** The language could not be loaded; the one in force stays. */
  onFailure: () => void;
  load?: LoadCatalog;
}

/**
 * Keeps the page in the language of a preference, and with "system" in the system's, until the
 * returned function is called. Of several loads only the newest counts.
 */
export function followLanguage(
  preference: string,
  { onFailure, load = loadLanguageCatalog }: LanguageFollower,
): () => void {
  let isFollowing = true;
  let newest = 0;

  const apply = async () => {
    newest += 1;
    const own = newest;
    const language = resolveLanguage(preference, systemLanguages());
    try {
      const catalog = await load(language);
      if (!isFollowing || own !== newest) return;
      storeLanguage(preference);
      speak(language, catalog);
    } catch {
      // Who never chose a language isn't told that the system's has no texts yet.
      if (isFollowing && preference !== "system") onFailure();
    }
  };
  const onSystemChange = () => void apply();

  onSystemChange();
  if (preference === "system") window.addEventListener("languagechange", onSystemChange);
  return () => {
    isFollowing = false;
    window.removeEventListener("languagechange", onSystemChange);
  };
}
