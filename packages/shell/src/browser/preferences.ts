import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

interface Preferences {
  browser?: object;
  spellcheck?: object;
}

/** Changes what the browser reads about a profile when it starts. It must not run. */
export function changePreferences(
  folder: string,
  change: (before: Preferences) => Preferences,
): void {
  const file = join(folder, "Preferences");
  const before = read(file);
  const text = JSON.stringify(change(before ?? {}));
  if (text === JSON.stringify(before)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, text, { mode: 0o600 });
}

function read(file: string): Preferences | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // There are none yet, or the browser begins anew, too.
    return null;
  }
}
