import { type Dirent, readdirSync } from "node:fs";
import { skippedFolders } from "../../workbench/files/skipped-folders.ts";
import { BridgeError, type MountGrant } from "../context.ts";
import { portable, scanPortable } from "../served-names.ts";
import { inFolder, rootCheck } from "./mount-folders.ts";

const mostRows = 40_000;
const longestMs = 2500;

export interface ListOrder {
  /** Without it, the mounted folder itself is listed. */
  directory?: string | undefined;
  recursive?: boolean | undefined;
}

export interface ListRow {
  name: string;
  path: string;
  kind: "file" | "directory";
}

/** Lists a folder, or all that is below it: the nearest first, until there is enough or time is up. */
export function list(mount: MountGrant, { directory, recursive = false }: ListOrder): ListRow[] {
  if (mount.policy === "bridge-only") throw new BridgeError("scope");
  const end = Date.now() + longestMs;
  const rows: ListRow[] = [];
  const start = directory ? portable(directory).split("/") : [];
  const waiting = [{ names: start, prefix: directory ? `${directory}/` : "" }];
  for (const { names, prefix } of waiting) {
    if (rows.length >= mostRows || Date.now() > end) break;
    for (const entry of entriesIn(mount, names, names === start)) {
      const known = entry.isSymbolicLink() ? undefined : scanPortable(entry.name);
      if (!known || known.secretKind) continue;
      const name = known.normalized;
      if (recursive && skippedFolders.has(name)) continue;
      const path = prefix + name;
      const isFolder = entry.isDirectory();
      rows.push({ name, path, kind: isFolder ? "directory" : "file" });
      if (rows.length >= mostRows) break;
      if (recursive && isFolder) waiting.push({ names: [...names, name], prefix: `${path}/` });
    }
  }
  rootCheck(mount);
  return rows;
}

function entriesIn(mount: MountGrant, names: readonly string[], isAsked: boolean): Dirent[] {
  try {
    return inFolder(mount, names, () => readdirSync(".", { withFileTypes: true }));
  } catch (error) {
    if (isAsked) throw error;
    // It was there a moment ago.
    return [];
  }
}
