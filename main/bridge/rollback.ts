import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { BridgeContext, LiveMount } from "./context.ts";

/** Holds the former files of a mounted folder, each as it was before somebody from elsewhere changed it. */
export function backupFolder(
  { folder }: Pick<BridgeContext, "folder">,
  workspaceId: string,
): string {
  const path = join(folder, "rollback", workspaceId);
  mkdirSync(path, { recursive: true, mode: 0o700 });
  return path;
}

/** A place for the next copy. Nobody removes copies: they are the way back. */
export function newBackup(context: Pick<BridgeContext, "folder">, workspaceId: string): string {
  return join(backupFolder(context, workspaceId), `${randomUUID()}.before`);
}

/**
 * Sees to what changes have left that were cut off when the program was killed. What is younger than this program may be
 * a change that is being made.
 */
export async function clearLeftovers(
  context: Pick<BridgeContext, "folder">,
  { record, scan }: Pick<LiveMount, "record" | "scan">,
  before = performance.timeOrigin,
): Promise<void> {
  await scan.call("removeLeftovers", { backups: backupFolder(context, record.id), before });
}
