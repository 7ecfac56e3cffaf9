import { languages } from "@zundra/localization/languages";
import type { TextKey } from "./texts.ts";

export type Translation = Partial<Record<TextKey, string>>;

const files = import.meta.glob<Translation>("./locales/*.json", { eager: true, import: "default" });

/** The texts of every language but English, by its id. */
export const authBridgeLocales: Readonly<Record<string, Translation>> = Object.fromEntries(
  languages.flatMap(({ id }) => {
    const translation = files[`./locales/${id}.json`];
    return translation ? [[id, translation]] : [];
  }),
);
