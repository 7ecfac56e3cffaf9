/// <reference types="vite/types/importMeta.d.ts" />
import { type CatalogModule, createCatalogLoader } from "./catalog-loader.ts";

/** One module a language: a page bundle fetches it when the language is first chosen. */
export const languageCatalogImports = import.meta.glob<CatalogModule>("./locales/*.json");

export const loadLanguageCatalog = createCatalogLoader(languageCatalogImports);
