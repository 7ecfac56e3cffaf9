import { type Language, resolveLanguage } from "@zundra/localization/languages";
import type { Translation } from "./locales.ts";
import { type TextKey, texts } from "./texts.ts";

export type Texts = (key: TextKey) => string;

/** A requested language, if the value can be one at all. */
export function cleanLanguage(value: unknown): string | undefined {
  const language = typeof value === "string" ? value.trim() : "";
  return /^[a-z\d-]{2,16}$/i.test(language) && language !== "system" ? language : undefined;
}

function browserLanguages({ languages, language }: Partial<Navigator>): readonly string[] {
  if (languages?.length) return languages;
  return language ? [language] : ["en"];
}

export interface PageLanguage {
  language: Language;
  text: Texts;
}

/** The requested language, or else the browser's, with its texts. Where one is missing, it is English. */
export async function loadTexts(
  requested: string | undefined,
  fromBrowser: readonly string[],
  loadTranslation: (id: string) => Promise<Translation | undefined> = fromLocales,
): Promise<PageLanguage> {
  const language = resolveLanguage(requested ?? "system", fromBrowser);
  const translation =
    language.id === "en" ? undefined : await loadTranslation(language.id).catch(() => undefined);
  return { language, text: (key) => translation?.[key] || texts[key] };
}

async function fromLocales(id: string): Promise<Translation | undefined> {
  const { authBridgeLocales } = await import("./locales.ts");
  return authBridgeLocales[id];
}

/** Loads the texts and makes the document speak their language. */
export async function speakLanguage(requested: string | undefined): Promise<Texts> {
  const { language, text } = await loadTexts(requested, browserLanguages(navigator));
  document.documentElement.lang = language.id;
  document.documentElement.dir = language.direction;
  document.title = text("title");
  return text;
}
