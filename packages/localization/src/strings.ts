import type { LanguageCatalog, Message } from "./catalog.ts";
import { messages } from "./messages.ts";

export { messages };

/** What a text's placeholders are filled with, by their names; `count` also chooses a plural form. */
export type TextParameters = Readonly<Record<string, string | number | null | undefined>>;

export type Translate = (key: string, parameters?: TextParameters) => string;

/**
 * Makes the function that gives the texts of a language. What its catalogue lacks is taken from
 * English; a key that neither knows comes back as it is, and so does a placeholder without a
 * parameter, so that a mistake shows in the text and nothing fails.
 */
export function createTranslator(locale = "en", catalog: LanguageCatalog = messages): Translate {
  // Made when a text needs them: the first ones of a page take 25 ms of its start.
  let plurals: Intl.PluralRules | undefined;
  let numbers: Intl.NumberFormat | undefined;

  const pluralOf = (count: unknown) =>
    (plurals ??= new Intl.PluralRules(locale)).select(Number(count ?? 0));

  const textOf = (message: Message, count: unknown) =>
    typeof message === "string" ? message : (message[pluralOf(count)] ?? message.other);

  const written = (value: TextParameters[string]) =>
    typeof value === "number"
      ? (numbers ??= new Intl.NumberFormat(locale)).format(value)
      : (value ?? "");

  return (key, parameters) => {
    const source = Object.hasOwn(catalog, key) ? catalog : messages;
    const message = Object.hasOwn(source, key) ? source[key] : undefined;
    if (message == null) return key;
    if (!parameters) return textOf(message, 0);
    return textOf(message, parameters.count).replace(/\{(\w+)\}/g, (placeholder, name: string) =>
      Object.hasOwn(parameters, name) ? written(parameters[name]) : placeholder,
    );
  };
}

/** The texts of the language in force, and who wants to know when it changes. */
export function createStrings() {
  let language = "en";
  let translate = createTranslator();
  const listeners = new Set<() => void>();

  /** A new catalogue for the same language takes effect too, but only a new language is told. */
  const setLanguage = (next: string, catalog?: LanguageCatalog) => {
    const changed = next !== language;
    translate = createTranslator(next, catalog);
    language = next;
    if (changed) for (const listener of Array.from(listeners)) listener();
  };

  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };

  return {
    messages,
    createTranslator,
    /** The text in the language that is in force at the moment of the call. */
    t: (key: string, parameters?: TextParameters) => translate(key, parameters),
    getLanguage: () => language,
    setLanguage,
    subscribe,
  };
}

export type Strings = ReturnType<typeof createStrings>;

/** The one set of texts that a process or page shows. */
export const ZundraStrings: Strings = createStrings();

export const { t, getLanguage, setLanguage, subscribe } = ZundraStrings;
