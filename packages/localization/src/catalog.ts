/** The forms of a counted text by CLDR plural category; `other` serves where a category is missing. */
export type PluralForms = Partial<Record<Intl.LDMLPluralRule, string>> & { other: string };

/** A text, which may hold `{name}` placeholders, or its plural forms. */
export type Message = string | PluralForms;

/**
 * The texts of one language by their keys. A key is opaque: its dots nest nothing, and one key may
 * begin with another.
 */
export type LanguageCatalog = Readonly<Record<string, Message>>;

export function isMessage(value: unknown): value is Message {
  if (typeof value === "string") return true;
  if (typeof value !== "object" || value === null || !("other" in value)) return false;
  return Object.values(value).every((form) => typeof form === "string");
}

/** Reads a catalogue file; throws unless it is one object of messages. */
export function parseCatalog(json: string): LanguageCatalog {
  const value: unknown = JSON.parse(json);
  if (typeof value !== "object" || value === null || Array.isArray(value)) {
    throw new Error("A language catalog must be an object.");
  }
  const broken = Object.entries(value).find(([, message]) => !isMessage(message));
  if (broken) throw new Error(`The language catalog has no usable text for ${broken[0]}.`);
  return value as LanguageCatalog;
}
