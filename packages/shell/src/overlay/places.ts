import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import { parse } from "node:path";
import type { Place } from "../in-page/overlay/messages.ts";
import { findUserFolders } from "../system/user-folders.ts";

/** Where choosers can jump to: the user's own folders, as far as they exist, and the disks. */
export async function findPlaces(home = homedir()): Promise<Place[]> {
  const folders = findUserFolders(home);
  const places: Place[] = [{ label: "home", path: home }];
  for (const label of ["desktop", "documents", "downloads"] as const) {
    const path = folders[label];
    if (path !== home && (await isFolder(path))) places.push({ label, path });
  }
  return [...places, ...(await findDisks())];
}

async function findDisks(): Promise<Place[]> {
  if (process.platform !== "win32") return [{ label: "computer", path: parse(homedir()).root }];
  const roots = Array.from("CDEFGHIJKLMNOPQRSTUVWXYZAB", (letter) => `${letter}:\\`);
  const found = await Promise.all(roots.map(isFolder));
  return roots
    .filter((_, index) => found[index])
    .map((path) => ({ label: "computer", path, name: path }));
}

export async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (info) => info.isDirectory(),
    () => false,
  );
}
