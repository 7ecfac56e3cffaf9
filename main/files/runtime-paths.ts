import { lstatSync } from "node:fs";
import { join } from "node:path";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import { sha256 } from "@zundra/system/sha256";

/** Folder, below the program's data, for what agents made in a chat. Ids may hold anything. */
export function mediaArtifactChatParts(chatId: string): [string, string, string] {
  return ["artifacts", "media", sha256(chatId)];
}

export function mediaArtifactDirectoryParts(
  chatId: string,
  turnId: string,
): [string, string, string, string] {
  return [...mediaArtifactChatParts(chatId), sha256(turnId)];
}

/**
 * The home of our own agent's engine. A home from the time of its former name is used on, since
 * sessions refer to their paths.
 */
export function zundraRuntimeHome(root: string): string {
  const current = join(root, "runtime", "zundra");
  const former = join(root, "runtime", legacyZundra.agent);
  if (!exists(former)) return current;
  if (exists(current)) {
    throw new Error(
      "Two primary runtime homes contain state. Both were preserved; choose the existing session home before continuing.",
    );
  }
  return former;
}

function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
