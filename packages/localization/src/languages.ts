/** A language that the program's texts exist in. */
export interface Language {
  /** Its BCP 47 tag; also the name of its catalogue file. */
  id: string;
  /** Its name in its own words, so that those who can't read the current language find theirs. */
  name: string;
  script: string;
  direction: "ltr" | "rtl";
}

const english: Language = { id: "en", name: "English", script: "latin", direction: "ltr" };

const others = [
  ["zh-Hans", "han", "简体中文"],
  ["zh-Hant", "han", "繁體中文"],
  ["ja", "japanese", "日本語"],
  ["ko", "korean", "한국어"],
  ["es", "latin", "Español"],
  ["fr", "latin", "Français"],
  ["de", "latin", "Deutsch"],
  ["it", "latin", "Italiano"],
  ["pt-BR", "latin", "Português (Brasil)"],
  ["pt-PT", "latin", "Português (Portugal)"],
  ["ru", "cyrillic", "Русский"],
  ["uk", "cyrillic", "Українська"],
  ["pl", "latin", "Polski"],
  ["nl", "latin", "Nederlands"],
  ["sv", "latin", "Svenska"],
  ["da", "latin", "Dansk"],
  ["nb", "latin", "Norsk bokmål"],
  ["fi", "latin", "Suomi"],
  ["cs", "latin", "Čeština"],
  ["sk", "latin", "Slovenčina"],
  ["hu", "latin", "Magyar"],
  ["ro", "latin", "Română"],
  ["bg", "cyrillic", "Български"],
  ["hr", "latin", "Hrvatski"],
  ["sr", "cyrillic", "Српски"],
  ["sl", "latin", "Slovenščina"],
  ["el", "greek", "Ελληνικά"],
  ["tr", "latin", "Türkçe"],
  ["ar", "arabic", "العربية"],
  ["he", "hebrew", "עברית"],
  ["fa", "arabic", "فارسی"],
  ["ur", "arabic", "اردو"],
  ["hi", "devanagari", "हिन्दी"],
  ["bn", "bengali", "বাংলা"],
  ["mr", "devanagari", "मराठी"],
  ["ta", "tamil", "தமிழ்"],
  ["te", "telugu", "తెలుగు"],
  ["gu", "gujarati", "ગુજરાતી"],
  ["kn", "kannada", "ಕನ್ನಡ"],
  ["ml", "malayalam", "മലയാളം"],
  ["pa", "gurmukhi", "ਪੰਜਾਬੀ"],
  ["ne", "devanagari", "नेपाली"],
  ["si", "sinhala", "සිංහල"],
  ["id", "latin", "Bahasa Indonesia"],
  ["ms", "latin", "Bahasa Melayu"],
  ["vi", "latin", "Tiếng Việt"],
  ["th", "thai", "ไทย"],
  ["km", "khmer", "ខ្មែរ"],
  ["lo", "lao", "ລາວ"],
  ["my", "myanmar", "မြန်မာ"],
  ["fil", "latin", "Filipino"],
  ["sw", "latin", "Kiswahili"],
  ["am", "ethiopic", "አማርኛ"],
  ["ha", "latin", "Hausa"],
  ["yo", "latin", "Yorùbá"],
  ["af", "latin", "Afrikaans"],
  ["az", "latin", "Azərbaycan dili"],
  ["kk", "cyrillic", "Қазақша"],
  ["uz", "latin", "Oʻzbekcha"],
] as const;

const rightToLeft = new Set<string>(["ar", "he", "fa", "ur"]);

/** All languages, in the order in which the settings offer them. */
export const languages: readonly Language[] = [
  english,
  ...others.map(([id, script, name]): Language => {
    return { id, name, script, direction: rightToLeft.has(id) ? "rtl" : "ltr" };
  }),
];

const byLowerCaseId = new Map(languages.map((language) => [language.id.toLowerCase(), language]));

/** Whether the value is what the `language` preference may hold: "system" or the id of a language. */
export function isLanguagePreference(value: unknown): value is string {
  return value === "system" || languages.some(({ id }) => id === value);
}

/** Far longer than any tag in use; reading a huge one could take minutes. */
const longestTag = 100;

function canonicalTag(candidate: string): string | undefined {
  if (candidate.length > longestTag) return undefined;
  try {
    return Intl.getCanonicalLocales(candidate.replaceAll("_", "-"))[0];
  } catch {
    return undefined;
  }
}

/** The id of our language that serves a tag whose own language, script or region we don't have. */
function nearestId(tag: string): string {
  const [language = "", ...rest] = tag.split("-");
  const variant = rest.join("-");
  if (language === "zh") return /Hant|TW|HK|MO/i.test(variant) ? "zh-Hant" : "zh-Hans";
  if (language === "pt") return /PT|AO|MZ/i.test(variant) ? "pt-PT" : "pt-BR";
  if (language === "no") return "nb";
  if (language === "tl") return "fil";
  return language;
}

function languageFor(candidate: unknown): Language | undefined {
  const tag = typeof candidate === "string" ? canonicalTag(candidate) : undefined;
  if (tag === undefined) return undefined;
  return byLowerCaseId.get(tag.toLowerCase()) ?? byLowerCaseId.get(nearestId(tag).toLowerCase());
}

/**
 * The language for a preference. "system", or no preference, takes the first of the system's
 * languages that we have; where nothing fits, English serves.
 */
export function resolveLanguage(
  preference: unknown,
  systemLanguages: readonly unknown[] = ["en"],
): Language {
  const explicit = typeof preference === "string" && preference !== "" && preference !== "system";
  for (const candidate of explicit ? [preference] : systemLanguages) {
    const language = languageFor(candidate);
    if (language) return language;
  }
  return english;
}
