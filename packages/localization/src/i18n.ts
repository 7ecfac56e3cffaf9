import { type LanguageCatalog, parseCatalog } from "./catalog.ts";
import { isLanguagePreference, resolveLanguage } from "./languages.ts";
import type { Strings } from "./strings.ts";

interface Surroundings {
  strings: Strings;
  /** The content of a language's catalogue file; throws when it can't be read. */
  readCatalog: (id: string) => string;
  /** Told of a catalogue that can't be used. */
  onProblem: (error: unknown, id: string) => void;
}

/**
 * The language of the main process: it follows the preference, and reads a language's catalogue
 * when that language is first applied. Where the catalogue is missing or damaged the texts are
 * English, so that no file can keep the program from starting.
 */
export function createI18n({ strings, readCatalog, onProblem }: Surroundings) {
  const catalogs = new Map<string, LanguageCatalog>();
  let current = "en";

  function catalogOf(id: string): LanguageCatalog | undefined {
    const known = catalogs.get(id);
    if (known) return known;
    try {
      const catalog = parseCatalog(readCatalog(id));
      catalogs.set(id, catalog);
      return catalog;
    } catch (error) {
      onProblem(error, id);
      return undefined;
    }
  }

  return {
    isLanguagePreference,
    t: strings.t,

    /** The language that was chosen, also while its texts are missing. */
    getLanguage: () => current,

    setLanguage(preference: unknown, systemLanguages?: readonly unknown[]) {
      current = resolveLanguage(preference, systemLanguages).id;
      const catalog = current === "en" ? undefined : catalogOf(current);
      strings.setLanguage(catalog ? current : "en", catalog);
    },
  };
}
