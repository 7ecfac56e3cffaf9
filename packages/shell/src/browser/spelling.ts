import { mkdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { changePreferences } from "./preferences.ts";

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

/** The browser has no switch for it. */
const choose = (folder: string, isUnderlined: boolean) =>
  changePreferences(folder, (before) => ({
    ...before,
    browser: { ...before.browser, enable_spellchecking: isUnderlined },
    spellcheck: { ...before.spellcheck, dictionaries: ["en-US"] },
  }));
