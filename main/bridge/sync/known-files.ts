import { lstatSync } from "node:fs";
import { join } from "node:path";
import type { BridgeContext } from "../context.ts";
import { isFile } from "./engine/entries.ts";
import { SyncState } from "./engine/sync-state.ts";

/** Where the sync keeps what it knows of a workspace. */
export const syncFolder = (
  { folder }: Pick<BridgeContext, "folder">,
  workspaceId: string,
): string => join(folder, "sync", workspaceId);

/** Whether a folder holds at least half of the files that were synced there last; nothing where none ever were. */
export function holdsKnownFiles(stateFolder: string, root: string): boolean | undefined {
  const files = new SyncState(stateFolder).agreement?.entries.filter(isFile) ?? [];
  if (files.length === 0) return undefined;
  const found = files.filter(({ relPath }) =>
    lstatSync(join(root, relPath), { throwIfNoEntry: false })?.isFile(),
  );
  return found.length * 2 >= files.length;
}
