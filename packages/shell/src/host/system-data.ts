import { mkdirSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** Where the browser would write a starter, with its icon, for the app that it installs. */
const written = ["applications", "desktop-directories", "icons", "mime"];

/**
 * The environment in which the browser finds all data of the user's desktop, such as his fonts, but puts
 * nothing into his menus.
 */
export function withoutStarters(folder: string): Record<string, string> {
  if (process.platform !== "linux") return {};
  const userData = process.env.XDG_DATA_HOME ?? join(homedir(), ".local", "share");
  try {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const names = readdirSync(userData, { encoding: "utf8" });
    for (const name of names) {
      if (!written.includes(name)) symlinkSync(join(userData, name), join(folder, name));
    }
  } catch {
    // He has none.
  }
  return { XDG_DATA_HOME: folder };
}
