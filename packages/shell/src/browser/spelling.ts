import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** What browsers call the dictionary of English, the newest last. */
const names = ["en-US-10-1.bdic", "en-US-10-2.bdic"];

/**
 * On Linux the browser fetches dictionaries from its maker as soon as somebody types. So it gets ours, and
 * underlines typing errors only for those who may write English. Other systems have a dictionary.
 */
export function prepareSpelling(
  profileFolder: string,
  languages: readonly string[],
  dictionary: string | undefined,
): void {
  if (process.platform !== "linux" || !dictionary) return;
  try {
    // It would fetch one for nobody, too.
    linkDictionary(join(profileFolder, "Dictionaries"), dictionary);
    const mayWriteEnglish = languages.some((language) => /^en\b/.test(language));
    choose(join(profileFolder, "Default"), mayWriteEnglish);
  } catch (error) {
    // A damaged profile is not our business, and one can write without it.
    console.error(error);
  }
}

function linkDictionary(folder: string, dictionary: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (const name of names) {
    rmSync(join(folder, name), { force: true });
    symlinkSync(dictionary, join(folder, name));
  }
}

/** The browser has no switch for it, but reads its preferences at the start. */
function choose(folder: string, isUnderlined: boolean): void {
  const file = join(folder, "Preferences");
  const before = readPreferences(file);
  const after = {
    ...before,
    browser: { ...before?.browser, enable_spellchecking: isUnderlined },
    spellcheck: { ...before?.spellcheck, dictionaries: ["en-US"] },
  };
  const text = JSON.stringify(after);
  if (text === JSON.stringify(before)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, text, { mode: 0o600 });
}

function readPreferences(file: string): { browser?: object; spellcheck?: object } | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // There are none yet, or the browser begins anew, too.
    return null;
  }
}
