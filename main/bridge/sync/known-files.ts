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

/** How much a folder has of what was synced last. "new": nothing ever was. */
export type KnownFiles = "new" | "none" | "some" | "half";

export function findKnownFiles(stateFolder: string, root: string): KnownFiles {
  const { agreement } = new SyncState(stateFolder);
  if (!agreement) return "new";
  const files = agreement.entries.filter(isFile);
  const found = files.filter(({ relPath }) =>
    lstatSync(join(root, relPath), { throwIfNoEntry: false })?.isFile(),
  );
  if (found.length === 0) return "none";
  return found.length * 2 >= files.length ? "half" : "some";
}
