import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { GrantRecord } from "./grants-file.ts";
import { folderIdentity } from "./worker/entry-status.ts";

/*
 * What was pasted, dropped or sent is no file of the user's yet. It lies in private folders of its own, each of which
 * belongs to one grant.
 */

const nameStart = "local-context-";

const ownFolders = (folder: string) =>
  readdirSync(folder).filter((name) => name.startsWith(nameStart));

export async function makeOwnFolder(folder: string): Promise<string> {
  const path = join(folder, nameStart + randomUUID());
  await mkdir(path, { mode: 0o700 });
  return path;
}

/** For a folder that was made here, where nobody mounts anything. */
export const ownFolder = (root: string): GrantRecord["mount"] => ({
  root,
  identity: folderIdentity(root),
  policy: "local",
});

/** How much of the disk all of them take. */
export async function storedBytes(folder: string): Promise<number> {
  let total = 0;
  for (const name of ownFolders(folder)) {
    const entries = await readdir(join(folder, name), { recursive: true, withFileTypes: true });
    for (const entry of entries) {
      if (entry.isFile()) total += (await stat(join(entry.parentPath, entry.name))).size;
    }
  }
  return total;
}

/** A killed transfer leaves its folder, and no grant of any account speaks of it. */
export async function removeUnusedFolders(folder: string): Promise<void> {
  // Those that come meanwhile are in no list yet.
  const own = ownFolders(folder);
  const lists = readdirSync(folder).filter((name) => name.endsWith(".contexts"));
  const texts = await Promise.all(lists.map((name) => readFile(join(folder, name), "utf8")));
  for (const name of own) {
    const isUsed = texts.some((text) => text.includes(name));
    if (!isUsed) await rm(join(folder, name), { recursive: true, force: true });
  }
}
