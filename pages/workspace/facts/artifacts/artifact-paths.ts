import { isAbsolutePath, pathBaseName } from "@zundra/protocol/paths";
import { folderOf, normalizeWorkspacePath } from "../paths/workspace-paths.ts";
import type { CanvasItem } from "./canvas-item.ts";

const store = /^[^]*\/zundra\/artifacts\//i;
/** The folders that the program makes for chats without one, named by an id or by a day. */
const scratchFolder =
  /^[^]*\/zundra\/workspaces\/(?:[\da-f-]{36}|\d{4}-\d{2}-\d{2}-[\da-f-]{6,36})\//i;

/** What an agent made lies in a folder of its own, and not where the user works. */
export const isInArtifactStore = (path: string): boolean => store.test(path);
export const isInScratchFolder = (path: string): boolean => scratchFolder.test(path);

/** The path without the folders that are no business of the user. */
export const withoutOwnFolders = (path: string): string =>
  path
    .replace(/^[^]*\/zundra\/artifacts\/(?:media\/(?:[\da-f]{64}\/){1,2})?/i, "")
    .replace(scratchFolder, "");

/** The file of an item. Older ones carry it in their id alone: "file:<chat>:<path>:turn:<turn>". */
export function pathOfItem({ filePath, id }: Pick<CanvasItem, "filePath" | "id">): string {
  const path = filePath || (/^file:[^:]*:([^]*)$/.exec(id)?.[1] ?? "").replace(/:turn:[^]*$/, "");
  return normalizeWorkspacePath(path);
}

export interface DisplayPathParts {
  /** With the slash at its end. */
  dir?: string;
  base: string;
  /** Both. */
  rel: string;
}

/** A path as the user knows it: from the folder on in which the chat works. Nothing for that folder itself. */
export function displayPathParts(path = "", root?: string | null): DisplayPathParts | undefined {
  if (!path) return undefined;
  const shown = normalizeWorkspacePath(path);
  const folder = root ? `${normalizeWorkspacePath(root)}/` : undefined;
  if (folder === `${shown}/`) return undefined;
  const rel = relativePath(shown, folder) || pathBaseName(path);
  const dir = folderOf(rel);
  return dir && dir !== "/" ? { dir, base: rel.slice(dir.length), rel } : { base: rel, rel };
}

function relativePath(path: string, folder: string | undefined): string {
  if (isInArtifactStore(path)) return "";
  if (!isAbsolutePath(path)) return path;
  if (folder && path.startsWith(folder)) return path.slice(folder.length);
  return isInScratchFolder(path) ? path.replace(scratchFolder, "") : "";
}
