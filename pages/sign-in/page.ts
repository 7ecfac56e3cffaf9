import type { Texts } from "./page-language.ts";

/** The document that is loaded, and what it knows from its address. */
export interface Page {
  root: HTMLElement;
  text: Texts;
  /** The page's own path, ending in a slash. */
  basePath: string;
  query: URLSearchParams;
  /** The language that the address asks for; it goes along to the next page. */
  lang: string | undefined;
}
