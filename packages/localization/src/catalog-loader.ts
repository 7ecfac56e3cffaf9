import { isMessage, type LanguageCatalog, type Message } from "./catalog.ts";
import type { Language } from "./languages.ts";
import { messages } from "./messages.ts";

/**
 * A catalogue as a list with one entry for every English key, in the order of the English texts.
 * 0 stands for the English text.
 */
export type CompactCatalog = readonly (Message | 0)[];

export function expandCatalog(
  english: LanguageCatalog,
  catalog: LanguageCatalog | CompactCatalog,
): LanguageCatalog {
  if (!isCompact(catalog)) return catalog;
  const keys = Object.keys(english);
  if (catalog.length !== keys.length) throw new Error("Invalid compact language catalog.");
  return Object.fromEntries(
    keys.map((key, index) => {
      const message = catalog[index] === 0 ? english[key] : catalog[index];
      if (!isMessage(message)) throw new Error("Invalid compact language entry.");
      return [key, message];
    }),
  );
}

function isCompact(catalog: LanguageCatalog | CompactCatalog): catalog is CompactCatalog {
  return Array.isArray(catalog);
}

export function compactCatalog(english: LanguageCatalog, full: LanguageCatalog): CompactCatalog {
  return Object.entries(english).map(([key, text]) => {
    const message = Object.hasOwn(full, key) ? full[key] : undefined;
    if (message === undefined) throw new Error("Incomplete language catalog.");
    return JSON.stringify(message) === JSON.stringify(text) ? 0 : message;
  });
}

export interface CatalogModule {
  default: LanguageCatalog | CompactCatalog;
}

/** How to load each language's module, by its path `./locales/<id>.json`. */
export type CatalogImports = Readonly<Record<string, () => Promise<CatalogModule>>>;

/**
 * Makes the function with which pages get a language's catalogue. Each is loaded once; a load that
 * failed is forgotten, so that choosing the language again tries again.
 */
export function createCatalogLoader(imports: CatalogImports) {
  const loads = new Map<string, Promise<LanguageCatalog>>();

  async function load(id: string) {
    const importCatalog = imports[`./locales/${id}.json`];
    if (!importCatalog) throw new Error("Language catalog is unavailable.");
    return expandCatalog(messages, (await importCatalog()).default);
  }

  return ({ id }: Pick<Language, "id">): Promise<LanguageCatalog> => {
    if (id === "en") return Promise.resolve({});
    const known = loads.get(id);
    if (known) return known;
    const loading = load(id);
    loads.set(id, loading);
    loading.catch(() => loads.delete(id));
    return loading;
  };
}
