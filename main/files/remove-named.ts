import type { Dirent } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";

/** Removes all files and folders below `folder` whose names hold one of the ids. Follows no links. */
export async function removeNamed(folder: string, ids: readonly string[]): Promise<void> {
  for (const entry of await entriesOf(folder)) {
    const path = join(folder, entry.name);
    if (ids.some((id) => entry.name.includes(id))) await rm(path, { recursive: true, force: true });
    else if (entry.isDirectory()) await removeNamed(path, ids);
  }
}

/** Nothing for a folder that isn't there. */
export async function entriesOf(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}
