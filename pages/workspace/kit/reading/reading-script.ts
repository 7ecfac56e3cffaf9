/**
 * Tells which writing system each part of a text is in, so that the style sheets can choose fonts
 * and line heights, and the browser the right forms of characters that several languages share.
 */

interface Script {
  name: string;
  /** Its ISO 15924 code. */
  code: string;
  lang: string;
  /** Its characters, as part of a pattern's class. */
  characters: string;
}

const script = (name: string, code: string, lang: string, ...names: string[]): Script => ({
  name,
  code,
  lang,
  characters: names.map((each) => `\\p{Script=${each}}`).join(""),
});

/** In the order in which a character is looked up. */
const scripts: readonly Script[] = [
  script("japanese", "Jpan", "ja", "Hiragana", "Katakana"),
  script("korean", "Kore", "ko", "Hangul"),
  script("han", "Hani", "und-Hani", "Han"),
  script("arabic", "Arab", "und-Arab", "Arabic"),
  script("hebrew", "Hebr", "he", "Hebrew"),
  script("devanagari", "Deva", "und-Deva", "Devanagari"),
  script("bengali", "Beng", "und-Beng", "Bengali"),
  script("gurmukhi", "Guru", "pa", "Gurmukhi"),
  script("gujarati", "Gujr", "gu", "Gujarati"),
  script("tamil", "Taml", "ta", "Tamil"),
  script("telugu", "Telu", "te", "Telugu"),
  script("kannada", "Knda", "kn", "Kannada"),
  script("malayalam", "Mlym", "ml", "Malayalam"),
  script("sinhala", "Sinh", "si", "Sinhala"),
  script("thai", "Thai", "th", "Thai"),
  script("lao", "Laoo", "lo", "Lao"),
  script("khmer", "Khmr", "km", "Khmer"),
  script("myanmar", "Mymr", "my", "Myanmar"),
  script("ethiopic", "Ethi", "und-Ethi", "Ethiopic"),
  script("cyrillic", "Cyrl", "und-Cyrl", "Cyrillic"),
  script("greek", "Grek", "el", "Greek"),
  script("latin", "Latn", "und-Latn", "Latin"),
];

const scriptByName = new Map(scripts.map((each) => [each.name, each]));

const allCharacters = scripts.map(({ characters }) => characters).join("");
/** Signs, digits, marks and what else takes the writing system of its surroundings. */
const neutral = `\\p{M}[^${allCharacters}]`;

const startOf = ({ characters }: Script) => `[[${characters}]--\\p{M}]`;

/** Most texts are in plain Latin letters and never need them, and they take long to make. */
let patterns: ReturnType<typeof makePatterns> | undefined;

const makePatterns = () => ({
  starts: scripts.map((each) => ({ name: each.name, pattern: new RegExp(startOf(each), "v") })),
  /** One run: a letter with all that follows it in the same writing system, or signs alone. */
  run: new RegExp(
    [
      ...scripts.map((each) => `${startOf(each)}[${each.characters}${neutral}]*`),
      `[${neutral}]+`,
    ].join("|"),
    "gv",
  ),
});

/** The writing system of a character; "common" for what belongs to none, or to all. */
export function readingRunScript(character: string): string {
  patterns ??= makePatterns();
  return patterns.starts.find(({ pattern }) => pattern.test(character))?.name ?? "common";
}

export interface ReadingRun {
  text: string;
  script: string;
  lang: string;
}

/** A text in pieces of one writing system each; signs go with what precedes them. */
export function readingScriptRuns(text: string): ReadingRun[] {
  if (!/\P{ASCII}/u.test(text)) return [{ text, script: "latin", lang: "und-Latn" }];

  patterns ??= makePatterns();
  const runs = Array.from(text.matchAll(patterns.run), ([run]): ReadingRun => {
    const name = readingRunScript(String.fromCodePoint(run.codePointAt(0)!));
    return { text: run, script: name, lang: scriptByName.get(name)?.lang ?? "und" };
  });
  if (runs.some((run) => run.script === "japanese")) {
    for (const run of runs) if (run.script === "han") run.lang = "ja";
  }
  return runs;
}

export interface ReadingAttributes {
  dir: "auto";
  lang: string;
  "data-reading-script"?: string;
}

/** No more of a text than this decides its main writing system. */
const sampleLength = 4096;

/** The attributes of a text's element: its main writing system and language. */
export function dominantReadingScript(text: string): ReadingAttributes {
  const found = new Map<string, { count: number; lang: string }>();
  for (const run of readingScriptRuns(text.slice(0, sampleLength))) {
    if (run.script === "common") continue;
    const letters = run.text.replace(/[\s\p{P}\p{N}]/gu, "").length;
    const count = (found.get(run.script)?.count ?? 0) + letters;
    found.set(run.script, { count, lang: run.lang });
  }

  const countOf = (name: string) => found.get(name)?.count ?? 0;
  if (found.has("japanese") && countOf("japanese") + countOf("han") >= countOf("latin")) {
    return { dir: "auto", lang: "ja", "data-reading-script": "japanese" };
  }
  const [main] = [...found].toSorted(([, a], [, b]) => b.count - a.count);
  if (!main) return { dir: "auto", lang: "und" };
  return { dir: "auto", lang: main[1].lang, "data-reading-script": main[0] };
}

/** The same for a field. An empty one reads as the page does, and its placeholder with it. */
export const fieldReading = (text: string): Partial<ReadingAttributes> =>
  text === "" ? {} : dominantReadingScript(text);

const hanScripts = ["Hans", "Hant", "Jpan", "Kore"];

/** The language that a text stands in, where it is written in this writing system. */
export function scriptLanguageTag(
  name: string | undefined,
  inheritedTag: string | null | undefined,
): string | undefined {
  if (!name || !inheritedTag) return undefined;
  try {
    const locale = new Intl.Locale(inheritedTag);
    if (!locale.language || locale.language === "und") return undefined;
    const likely = locale.maximize().script ?? "";
    const fits =
      likely === scriptByName.get(name)?.code || (name === "han" && hanScripts.includes(likely));
    return fits ? locale.toString() : undefined;
  } catch {
    return undefined;
  }
}

const rightToLeft =
  /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}\p{Script=Adlam}\u200f\u061c]/u;

/** The direction that a text's first letter sets. */
export function textDirection(text: string): "ltr" | "rtl" | "auto" {
  const first = /[\p{L}\u200e\u200f\u061c]/u.exec(text)?.[0];
  if (first === undefined) return "auto";
  return rightToLeft.test(first) ? "rtl" : "ltr";
}

/** What is needed of a piece of parsed Markdown. */
export interface TextToken {
  type: string;
  text?: string;
  tokens?: readonly TextToken[] | undefined;
}

const unread = ["code", "codespan", "image", "mathInline", "mathDisplay", "mathBlock", "math"];

/** The words of Markdown, without code, pictures and formulas. */
export function tokenPlainText(tokens: readonly TextToken[]): string {
  return tokens
    .map((token) => {
      if (unread.includes(token.type)) return "";
      if (token.tokens) return tokenPlainText(token.tokens);
      const text = token.text ?? "";
      return token.type === "html" ? text.replace(/<[^>]*>/g, "") : text;
    })
    .join("");
}
