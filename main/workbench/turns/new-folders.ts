import { mkdirSync } from "node:fs";
import { dirname, isAbsolute } from "node:path";
import { isRecord, textOf } from "@zundra/protocol/values";
import { removeEmptyFolders } from "../checkpoints/file-exchange.ts";
import type { Question } from "./requests.ts";

/** A folder that was made for a file, and the one above all that were missing. */
export interface NewFolder {
  folder: string;
  end: string;
}

/**
 * An agent in its sandbox gets leave for a file, but not for the folders on the way to it. Makes those that are missing;
 * where that fails, the agent says why it can't write the file.
 */
export function makeFoldersFor({ deed, params }: Pick<Question, "deed" | "params">): NewFolder[] {
  if (deed?.kind !== "change") return [];
  const changes = Array.isArray(params.changes) ? params.changes.filter(isRecord) : [];
  const paths = [...(deed.paths ?? []), ...changes.map(({ path }) => textOf(path))];
  return paths.filter(isAbsolute).flatMap((path) => {
    const folder = dirname(path);
    try {
      const first = mkdirSync(folder, { recursive: true });
      return first === undefined ? [] : [{ folder, end: dirname(first) }];
    } catch {
      return [];
    }
  });
}

/** Whatever wasn't written needs no folder. */
export function removeUnusedFolders(folders: readonly NewFolder[]): void {
  for (const { folder, end } of folders.toReversed()) removeEmptyFolders(folder, end);
}
