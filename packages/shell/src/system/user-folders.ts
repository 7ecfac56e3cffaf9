import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";

/** On Linux the folders have names in the user's language, and a file that says which. */
function readFolderNames(home: string, env: NodeJS.ProcessEnv): string {
  if (process.platform !== "linux") return "";
  try {
    return readFileSync(
      join(env.XDG_CONFIG_HOME || join(home, ".config"), "user-dirs.dirs"),
      "utf8",
    );
  } catch {
    return "";
  }
}

/** Where the user's own folders are. One that the user does without is the home folder itself. */
export function findUserFolders(home = homedir(), env = process.env) {
  const names = readFolderNames(home, env);
  const find = (name: string, usual: string) => {
    const path = new RegExp(`^\\s*XDG_${name}_DIR="([^"]+)"`, "m").exec(names)?.[1];
    if (path) return resolve(path.replace(/^\$HOME/, () => home));
    // On Windows, OneDrive may have taken a folder over, which is then gone from its usual place.
    const moved = env.OneDrive && join(env.OneDrive, usual);
    return moved && !existsSync(join(home, usual)) && existsSync(moved) ? moved : join(home, usual);
  };
  return {
    desktop: find("DESKTOP", "Desktop"),
    documents: find("DOCUMENTS", "Documents"),
    downloads: find("DOWNLOAD", "Downloads"),
  };
}

/** Where programs keep what belongs to the user's desktop. */
export const findDataFolder = (home = homedir(), env = process.env): string =>
  env.XDG_DATA_HOME || join(home, ".local/share");
