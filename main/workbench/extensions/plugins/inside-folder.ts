import { type Dirent, readdirSync, realpathSync } from "node:fs";
import { relative, resolve } from "node:path";
import { readCheckedFile } from "@zundra/system/read-file";
import { isWithin } from "../../../files/inside.ts";

const largestDocument = 1024 * 1024;

/** The real path of what a foreign folder names; nothing for what isn't there, or lies outside of the folder. */
export function resolveInsideDir(folder: string, candidate: string): string | undefined {
  try {
    const root = realpathSync(folder);
    const path = realpathSync(resolve(root, candidate));
    return isWithin(root, path) ? path : undefined;
  } catch {
    return undefined;
  }
}

/** The text of a file in the folder; nothing where there is none that can be read. */
export function readText(folder: string, candidate: string): string | undefined {
  const path = resolveInsideDir(folder, candidate);
  try {
    const file = path && readCheckedFile(path, { maximumBytes: largestDocument });
    return file ? file.bytes.toString().replace(/^\uFEFF/, "") : undefined;
  } catch {
    return undefined;
  }
}

/** The same for JSON. */
export function readDocument(folder: string, candidate: string): unknown {
  try {
    return JSON.parse(readText(folder, candidate) ?? "null");
  } catch {
    return undefined;
  }
}

/** The entries of a folder below `folder`, in the order of their names. */
export function entriesIn(folder: string, candidate: string): Dirent[] {
  const path = resolveInsideDir(folder, candidate);
  try {
    const entries = path ? readdirSync(path, { withFileTypes: true }) : [];
    return entries.toSorted((a, b) => (a.name < b.name ? -1 : 1));
  } catch {
    return [];
  }
}

/** How `path` is called from `folder`, which has it; "." is the folder itself. */
export const placeIn = (folder: string, path: string): string =>
  relative(realpathSync(folder), path) || ".";
