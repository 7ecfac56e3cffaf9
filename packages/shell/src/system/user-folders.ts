import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** Where the user's downloads go; on Linux a file of the desktop may name another folder. */
export function findDownloadsFolder(home = homedir(), env = process.env): string {
  const usual = join(home, "Downloads");
  if (process.platform !== "linux") return usual;
  try {
    const file = join(env.XDG_CONFIG_HOME || join(home, ".config"), "user-dirs.dirs");
    const [, folder] = /^\s*XDG_DOWNLOAD_DIR="(.+)"\s*$/m.exec(readFileSync(file, "utf8")) ?? [];
    return folder?.replace(/^\$HOME/, home) ?? usual;
  } catch {
    return usual;
  }
}

/** Where programs keep what belongs to the user's desktop. */
export const findDataFolder = (home = homedir(), env = process.env): string =>
  env.XDG_DATA_HOME || join(home, ".local/share");
