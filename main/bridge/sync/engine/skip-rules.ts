import { closeSync, lstatSync, openSync, readSync } from "node:fs";
import { join } from "node:path";
import { BridgeError } from "../../context.ts";
import { isGitFolder } from "../../served-names.ts";
import { isDataless } from "../../worker/entry-status.ts";

/** What editors and office programs leave while a file is open. */
const lockFile = /^~\$|\.(?:swp|swo)$/;
const systemFiles = new Set([".DS_Store", "Thumbs.db", ".zundra-inputs"]);
/** What this program has under its hands. */
const ownFile = /^\.zundra-(?:(?:new|conflict|checkout)-|[0-9a-f-]{32,36}\.tmp$)/;

/** Names that never leave this computer, whatever they hold. */
export const isTransient = (name: string): boolean =>
  systemFiles.has(name) || lockFile.test(name) || ownFile.test(name) || isGitFolder(name);

/** Whether there is an ordinary file, below the folder in which this process stands. */
export function hasFile(path: string): boolean {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (status && isDataless(path, status)) throw new BridgeError("unhydrated_files");
  return status?.isFile() ?? false;
}

/** What lies in such a folder is hardly ever the user's own. */
export const mayBeMadeByTool = (name: string): boolean =>
  /^(?:node_modules|\.?venv|Pods)$/.test(name) || isGitFolder(name);

/** Whether a folder holds what a tool can fetch or make again. `inPackage`: a package begins here or above. */
export function isMadeByTool(name: string, inPackage: boolean): boolean {
  if (name === "node_modules") return inPackage;
  if (name === ".venv" || name === "venv") return hasFile(join(name, "pyvenv.cfg"));
  return name === "Pods" && hasFile("Podfile.lock");
}

const cacheTag = "Signature: 8a477f597d28d172789f06886806bc55";

/** Whether the folder in which this process stands says of itself that it is a cache. */
export function isCacheFolder(): boolean {
  if (!hasFile("CACHEDIR.TAG")) return false;
  const file = openSync("CACHEDIR.TAG", "r");
  try {
    const start = Buffer.alloc(cacheTag.length);
    readSync(file, start, 0, start.length, 0);
    return start.toString("latin1") === cacheTag;
  } finally {
    closeSync(file);
  }
}
