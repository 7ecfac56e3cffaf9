import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ThemeSource } from "../desktop-shell.ts";

/** As the browser's profile numbers them. */
const schemes: Record<ThemeSource, number> = { system: 0, light: 1, dark: 2 };

interface Preferences {
  browser?: { theme?: Record<string, unknown> };
}

const readText = (file: string) => readFile(file, "utf8").catch(() => "");

/**
 * A window shows the browser's own colours until its page is drawn, and the browser reads them from
 * its profile when it starts. That is before the program knows what the user has chosen, so the
 * choice of the last run is kept beside the profile.
 */
const choiceIn = (profileFolder: string) => join(profileFolder, "colours");

export async function rememberColours(profileFolder: string, source: ThemeSource): Promise<void> {
  await mkdir(profileFolder, { recursive: true, mode: 0o700 });
  await writeFile(choiceIn(profileFolder), source);
}

/** The browser must not be running. */
export async function useRememberedColours(profileFolder: string): Promise<void> {
  const choice = (await readText(choiceIn(profileFolder))) as ThemeSource;
  const scheme = schemes[choice];
  if (scheme === undefined) return;
  const folder = join(profileFolder, "Default");
  const file = join(folder, "Preferences");
  const text = await readText(file);
  const preferences = JSON.parse(text || "{}") as Preferences;
  const { browser = {} } = preferences;
  // The second name is that of newer browsers.
  const theme = { ...browser.theme, color_scheme: scheme, color_scheme2: scheme };
  if (JSON.stringify(theme) === JSON.stringify(browser.theme)) return;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(
    `${file}.new`,
    JSON.stringify({ ...preferences, browser: { ...browser, theme } }),
    {
      mode: 0o600,
    },
  );
  await rename(`${file}.new`, file);
}
