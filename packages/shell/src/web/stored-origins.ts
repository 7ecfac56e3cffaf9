import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";

/**
 * Origins whose pages have stored something. The browser tells nobody, and clears for all of them only a part of
 * what it keeps, so they are read from its own list.
 */
export async function storedOrigins(profileFolder: string): Promise<string[]> {
  let folders = [join(profileFolder, "Default", "Storage", "ext")];
  // By app, by its origin, by profile.
  for (let level = 0; level < 3; level += 1) {
    folders = (await Promise.all(folders.map(foldersIn))).flat();
  }
  const lists = await Promise.all(
    folders.map((folder) =>
      readFile(join(folder, "WebStorage", "QuotaManager"), "latin1").catch(() => ""),
    ),
  );
  const origins = lists.flatMap((list) => list.match(/https?:\/\/[\w.:[\]-]+(?=\/)/g) ?? []);
  return [...new Set(origins)].filter((origin) => URL.canParse(origin));
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}
