import { execFileSync } from "node:child_process";

/** "de_AT.UTF-8@euro" is "de-AT"; "C" and "POSIX" name no language. */
function toTag(locale: string): string[] {
  const [name = ""] = locale.split(/[.@]/);
  if (!name || name === "C" || name === "POSIX") return [];
  try {
    return Intl.getCanonicalLocales(name.replaceAll("_", "-"));
  } catch {
    return [];
  }
}

function readMacLanguages(): string[] {
  try {
    const list = execFileSync("defaults", ["read", "-g", "AppleLanguages"], { encoding: "utf8" });
    return [...list.matchAll(/[\w-]{2,}/g)].map(([tag]) => tag);
  } catch {
    return [];
  }
}

/** The user's languages, the preferred one first. */
export function readLanguages(
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): string[] {
  const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || "";
  const named =
    platform === "darwin"
      ? readMacLanguages()
      : // As the system's own programs read them: the list counts only beside a locale.
        [...(toTag(locale).length > 0 ? (env.LANGUAGE ?? "").split(":") : []), locale];
  const tags = named.flatMap(toTag);
  // All of them know the locale. Dates and numbers take 20 ms to learn theirs, before any window.
  const fallback = new Intl.PluralRules().resolvedOptions().locale;
  return [...new Set(tags.length > 0 ? tags : [fallback])];
}
