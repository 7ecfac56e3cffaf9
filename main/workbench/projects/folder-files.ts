import type { Dirent } from "node:fs";
import { join } from "node:path";
import { listFolder } from "@zundra/system/list-folder";
import { skippedFolders } from "../files/skipped-folders.ts";

const deepest = 5;
const mostFound = 1500;
const mostShown = 60;

/** Files below a folder by their relative paths, those first that fit the query best. */
export async function folderFiles(folder: string, query = ""): Promise<string[]> {
  const files: string[] = [];
  await collect(folder, "", 0, files);
  const wanted = query.trim().toLowerCase();
  if (!wanted) return files.slice(0, mostShown);
  return files
    .flatMap((path) => {
      const score = scoreOf(path.toLowerCase(), wanted);
      return score === undefined ? [] : [{ path, score }];
    })
    .toSorted(
      (a, b) => a.score - b.score || a.path.length - b.path.length || a.path.localeCompare(b.path),
    )
    .slice(0, mostShown)
    .map(({ path }) => path);
}

async function collect(root: string, way: string, depth: number, files: string[]): Promise<void> {
  // A folder that can't be read holds nothing to mention.
  const entries = await listFolder(join(root, way)).catch((): Dirent[] => []);
  for (const entry of entries) {
    if (files.length >= mostFound) return;
    if (entry.name.startsWith(".") || skippedFolders.has(entry.name)) continue;
    const path = way ? `${way}/${entry.name}` : entry.name;
    if (entry.isFile()) files.push(path);
    else if (entry.isDirectory() && depth < deepest) await collect(root, path, depth + 1, files);
  }
}

function scoreOf(path: string, wanted: string): number | undefined {
  const name = path.slice(path.lastIndexOf("/") + 1);
  if (name === wanted) return 0;
  if (name.startsWith(wanted)) return 1;
  if (name.includes(wanted)) return 2;
  return path.includes(wanted) ? 3 : undefined;
}
