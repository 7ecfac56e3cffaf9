import { mkdirSync, realpathSync, rmdirSync, rmSync } from "node:fs";
import { randomUUID } from "node:crypto";
import { dirname } from "node:path";
import type { RestorePlan, RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import { replaceFile } from "@zundra/system/replace-file";
import { isInside } from "../../files/inside.ts";
import type { FileSnapshot } from "./file-snapshots.ts";
import {
  mergeUndo,
  planRestore,
  type RelatedChat,
  type RestoredChat,
  type RestoreSources,
  undoDiffs,
} from "./restore-plan.ts";
import { mapInSteps } from "./steps.ts";

/** "smart" keeps what others changed since; "force" puts every file back as it was. */
export type RestoreMode = "smart" | "force";

export interface RestoreResult {
  /** Files written or removed. */
  restoredFilesCount: number;
  /** Those of them in which others' later changes were kept. */
  mergedFilesCount: number;
  /** Files left alone. */
  skippedConflictCount: number;
  plan: RestorePlan;
}

type Outcome = "restored" | "merged" | "skipped" | "unchanged";

export async function executeRestore(
  sources: RestoreSources,
  chat: RestoredChat,
  turnId: string,
  mode: RestoreMode,
  others: readonly RelatedChat[],
): Promise<RestoreResult> {
  const plan = await planRestore(sources, chat, turnId, others);
  const outcomes = await mapInSteps(plan.files, (file) =>
    restoreFile(sources, file, mode, chat.cwd),
  );
  const count = (outcome: Outcome) => outcomes.filter((value) => value === outcome).length;
  return {
    restoredFilesCount: count("restored") + count("merged"),
    mergedFilesCount: count("merged"),
    skippedConflictCount: count("skipped"),
    plan,
  };
}

async function restoreFile(
  sources: RestoreSources,
  file: RestorePlanFile,
  mode: RestoreMode,
  folder: string,
): Promise<Outcome> {
  if (file.status === "already-restored") return "unchanged";
  // Stores what is there now, so that whatever the restore replaces can be found again.
  const disk = await sources.files.snapshotFile(file.path);
  if (disk.exists && disk.hash === null) return "skipped";
  if (mode === "force") return putBack(sources, file, disk, folder);
  if (file.status === "conflict" || disk.hash !== file.diskHash) return "skipped";
  if (file.status === "clean") return putBack(sources, file, disk, folder);

  const { targetHash, expectedCurrentHash: leftHash, diskHash } = file;
  const merged = mergeUndo(sources.blobs, { targetHash, leftHash, diskHash });
  if (merged === null) return "skipped";
  await writeRestoredFile(sources, file, Buffer.from(merged), disk);
  return "merged";
}

async function putBack(
  sources: RestoreSources,
  file: RestorePlanFile,
  disk: FileSnapshot,
  folder: string,
): Promise<Outcome> {
  if (file.kind === "add" && file.targetHash === null) {
    removeAddedFile(sources, file.path, folder);
    return "restored";
  }
  const target = sources.blobs.readBlob(file.targetHash);
  if (target) {
    await writeRestoredFile(sources, file, target, disk);
    return "restored";
  }
  const text = undoDiffs(sources.blobs.readText(disk.hash), file.reverseDiffs ?? []);
  if (text === null || !file.reverseDiffs) return "unchanged";
  try {
    await writeRestoredFile(sources, file, Buffer.from(text), disk);
    return "restored";
  } catch {
    return "skipped";
  }
}

async function writeRestoredFile(
  { files }: RestoreSources,
  { path, targetMode, status }: RestorePlanFile,
  bytes: Uint8Array,
  disk: FileSnapshot,
): Promise<void> {
  mkdirSync(dirname(path), { recursive: true });
  // Where the chat wrote through a link, the link stays. One that came later leads to another's file.
  const place = disk.exists && status !== "conflict" ? realpathSync(path) : path;
  replaceFile(place, bytes, {
    mode: targetMode ?? disk.mode ?? 0o644,
    temporaryPath: `${place}.zundra-restore-${randomUUID()}.tmp`,
  });
  await files.snapshotFile(path);
}

/** Removes a file that the chat added, and then the folders above it that hold nothing more. */
function removeAddedFile({ files }: RestoreSources, path: string, folder: string): void {
  rmSync(path, { force: true });
  files.forget(path);
  try {
    for (let parent = dirname(path); isInside(folder, parent); parent = dirname(parent)) {
      rmdirSync(parent);
    }
  } catch {
    // The folder is in use.
  }
}
