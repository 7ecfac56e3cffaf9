import type { LanguageCatalog, Message } from "../catalog.ts";
import { languages } from "../languages.ts";
import { messages } from "../messages.ts";
import { isAccepted, staysEnglish } from "./kept-texts.ts";
import { formProblems, writingProblems } from "./text-rules.ts";

export interface Finding {
  /** The key of the text, then its plural category; empty for the whole file. */
  where: string;
  problem: string;
}

export interface CheckOptions {
  /** What was translated, where it isn't the program's own texts. */
  english?: LanguageCatalog;
  /** Accept missing keys, while a translation is being written. */
  partial?: boolean;
  /** Translations that must stand word for word. */
  fixed?: LanguageCatalog;
}

/** The keys that stand twice in the outer object; parsing would keep the last and hide the others. */
function repeatedKeys(json: string): string[] {
  const seen = new Set<string>();
  const repeated: string[] = [];
  let depth = 0;
  for (const [token] of json.matchAll(/"(?:[^"\\]|\\.)*"(?:\s*:)?|[{}]/g)) {
    if (token === "{") depth += 1;
    else if (token === "}") depth -= 1;
    else if (depth === 1 && token.endsWith(":")) {
      const key = JSON.parse(token.slice(0, -1)) as string;
      if (seen.has(key)) repeated.push(key);
      seen.add(key);
    }
  }
  return repeated;
}

const pluralForms = ["zero", "one", "two", "few", "many", "other"];

/** The text as JSON, with its plural forms in one order, whichever they were written in. */
const written = (message: unknown) => JSON.stringify(message, pluralForms);

function textProblems(language: string, key: string, english: string, text: unknown): string[] {
  if (typeof text !== "string") return ["should be a text"];
  const form = formProblems(english, text);
  if (form.length > 0 || isAccepted(language, key)) return form;
  if (!staysEnglish(language, key)) return writingProblems(language, key, english, text);
  return text === english ? [] : ["should stay in English"];
}

function messageFindings(language: string, key: string, english: Message, message: unknown) {
  const check = (where: string, englishText: string, text: unknown): Finding[] =>
    textProblems(language, key, englishText, text).map((problem) => ({ where, problem }));

  if (typeof english === "string") return check(key, english, message);
  if (typeof message !== "object" || message === null) {
    return [{ where: key, problem: "should have a text for every plural category" }];
  }
  const expected = new Intl.PluralRules(language).resolvedOptions().pluralCategories;
  const categories = Object.keys(message);
  if (categories.toSorted().join() !== expected.toSorted().join()) {
    return [{ where: key, problem: `should have the categories ${expected.join(", ")}` }];
  }
  return Object.entries(message).flatMap(([category, text]) =>
    check(`${key} ${category}`, english.other, text),
  );
}

/** Checks the catalogue file of a language against the English texts and the language's own rules. */
export function checkCatalog(
  language: string,
  json: string,
  options: CheckOptions = {},
): Finding[] {
  const { english: source = messages } = options;
  if (!languages.some(({ id }) => id === language)) {
    return [{ where: "", problem: "isn’t one of our languages" }];
  }
  let parsed: unknown;
  try {
    parsed = JSON.parse(json);
  } catch (error) {
    return [{ where: "", problem: `can’t be read: ${String(error)}` }];
  }
  if (typeof parsed !== "object" || parsed === null || Array.isArray(parsed)) {
    return [{ where: "", problem: "should be one object of keys and texts" }];
  }
  const catalog = new Map(Object.entries(parsed));
  const findings = repeatedKeys(json).map((where) => ({ where, problem: "stands twice" }));
  for (const where of catalog.keys()) {
    if (!Object.hasOwn(source, where)) findings.push({ where, problem: "isn’t an English key" });
  }
  const missing: string[] = [];
  for (const [key, english] of Object.entries(source)) {
    if (!catalog.has(key)) missing.push(key);
    else findings.push(...messageFindings(language, key, english, catalog.get(key)));
  }
  if (missing.length > 0 && !options.partial) {
    const some = missing.slice(0, 10).join(", ") + (missing.length > 10 ? ", …" : "");
    findings.push({ where: "", problem: `lacks ${missing.length} texts: ${some}` });
  }
  for (const [key, message] of Object.entries(options.fixed ?? {})) {
    if (catalog.has(key) && written(catalog.get(key)) !== written(message)) {
      findings.push({ where: key, problem: `should read ${JSON.stringify(message)}` });
    }
  }
  return findings;
}
