import { readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, parse, resolve } from "node:path";
import type { Place } from "../in-page/overlay/messages.ts";

const folderNames = { desktop: "Desktop", documents: "Documents", downloads: "Downloads" } as const;

/** Where choosers can jump to: the user's own folders, as far as they exist, and the disks. */
export async function findPlaces(home = homedir()): Promise<Place[]> {
  const named = await readUserFolders(home);
  const places: Place[] = [{ label: "home", path: home }];
  for (const label of ["desktop", "documents", "downloads"] as const) {
    const path = named[label] ?? join(home, folderNames[label]);
    if (path !== home && (await isFolder(path))) places.push({ label, path });
  }
  return [...places, ...(await findDisks())];
}

/** On Linux the folders have names in the user's language, and a file that says which. */
async function readUserFolders(home: string): Promise<Partial<Record<Place["label"], string>>> {
  if (process.platform !== "linux") return {};
  const file = join(process.env.XDG_CONFIG_HOME || join(home, ".config"), "user-dirs.dirs");
  const text = await readFile(file, "utf8").catch(() => "");
  const find = (name: string) => {
    const path = new RegExp(`^\\s*XDG_${name}_DIR="([^"]+)"`, "m").exec(text)?.[1];
    // A folder that the user does without is named as the home folder.
    return path && resolve(path.replace(/^\$HOME/, () => home));
  };
  return { desktop: find("DESKTOP"), documents: find("DOCUMENTS"), downloads: find("DOWNLOAD") };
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
