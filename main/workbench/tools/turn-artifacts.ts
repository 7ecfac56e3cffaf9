import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { mediaArtifactDirectoryParts } from "../../files/runtime-paths.ts";

export interface TurnOwner {
  chatId: string;
  turnId: string;
}

/** Where the tools keep what they make in a turn. The folder is its user's alone. */
export function artifactDirectory(root: string, { chatId, turnId }: TurnOwner): string {
  return privateRuntimeDirectory(root, mediaArtifactDirectoryParts(chatId, turnId));
}

/** Writes a new file, never over another; gives its path. */
export async function saveOwnedArtifact(
  directory: string,
  extension: string,
  bytes: Uint8Array | string,
  stem?: string,
): Promise<string> {
  const id = randomUUID();
  const name = stem === undefined ? id : `${stem}-${id.slice(0, 8)}`;
  const path = join(directory, `${name}.${extension}`);
  try {
    await writeFile(path, bytes, { flag: "wx", mode: 0o600 });
  } catch (error) {
    // A file that was there before is another's.
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") await rm(path, { force: true });
    throw error;
  }
  return path;
}
