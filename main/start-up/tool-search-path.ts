import { readdirSync } from "node:fs";
import { delimiter, join, resolve, sep } from "node:path";
import { isInside } from "../files/inside.ts";

export interface SearchPathOptions {
  /** The inherited PATH. */
  path: string;
  home: string;
  programFolder: string;
  platform?: NodeJS.Platform;
}

/** On Windows they would lie on the disk's top, where anybody may make folders. */
const unixFolders = ["/opt/homebrew/bin", "/usr/local/bin"];

/**
 * Where the program looks for the user's tools. A program that is started from the desktop doesn't get
 * the PATH that a terminal has, so the usual places come behind the inherited ones.
 */
export function toolSearchPath({
  path,
  home,
  programFolder,
  platform = process.platform,
}: SearchPathOptions): string {
  // `npm start` puts our own development tools in front; agents must not find those.
  const isOurs = (folder: string) =>
    isInside(programFolder, resolve(folder)) && resolve(folder).split(sep).includes("node_modules");
  const inherited = path.split(delimiter).filter((folder) => folder !== "" && !isOurs(folder));
  const usual = [".local", ".cargo", ".bun"].map((folder) => join(home, folder, "bin"));
  return [
    ...inherited,
    ...(platform === "win32" ? [] : unixFolders),
    ...usual,
    ...nodeFolders(join(home, ".nvm", "versions", "node")),
  ].join(delimiter);
}

/** Of the Node versions that the user has installed side by side, the newest first. */
function nodeFolders(versions: string): string[] {
  try {
    const found = readdirSync(versions);
    if (found.length < 2) return found.map((name) => join(versions, name, "bin"));
    const byVersion = new Intl.Collator("en", { numeric: true });
    const names = found.toSorted((a, b) => byVersion.compare(b, a));
    return names.map((name) => join(versions, name, "bin"));
  } catch {
    return [];
  }
}
