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

export function executeRestore(
  sources: RestoreSources,
  chat: RestoredChat,
  turnId: string,
  mode: RestoreMode,
  others: readonly RelatedChat[],
): RestoreResult {
  const plan = planRestore(sources, chat, turnId, others);
  const outcomes = plan.files.map((file) => restoreFile(sources, file, mode, chat.cwd));
  const count = (outcome: Outcome) => outcomes.filter((value) => value === outcome).length;
  return {
    restoredFilesCount: count("restored") + count("merged"),
    mergedFilesCount: count("merged"),
    skippedConflictCount: count("skipped"),
    plan,
  };
}

function restoreFile(
  sources: RestoreSources,
  file: RestorePlanFile,
  mode: RestoreMode,
  folder: string,
): Outcome {
  if (file.status === "already-restored") return "unchanged";
  // Stores what is there now, so that whatever the restore replaces can be found again.
  const disk = sources.files.snapshotFile(file.path);
  if (disk.exists && disk.hash === null) return "skipped";
  if (mode === "force") return putBack(sources, file, disk, folder);
  if (file.status === "conflict" || disk.hash !== file.diskHash) return "skipped";
  if (file.status === "clean") return putBack(sources, file, disk, folder);

  const { targetHash, expectedCurrentHash: leftHash, diskHash } = file;
  const merged = mergeUndo(sources.blobs, { targetHash, leftHash, diskHash });
  if (merged === null) return "skipped";
  writeRestoredFile(sources, file, Buffer.from(merged), disk);
  return "merged";
}

function putBack(
  sources: RestoreSources,
  file: RestorePlanFile,
  disk: FileSnapshot,
  folder: string,
): Outcome {
  if (file.kind === "add" && file.targetHash === null) {
    removeAddedFile(sources, file.path, folder);
    return "restored";
  }
  const target = sources.blobs.readBlob(file.targetHash);
  if (target) {
    writeRestoredFile(sources, file, target, disk);
    return "restored";
  }
  const text = undoDiffs(sources.blobs.readText(disk.hash), file.reverseDiffs ?? []);
  if (text === null || !file.reverseDiffs) return "unchanged";
  try {
    writeRestoredFile(sources, file, Buffer.from(text), disk);
    return "restored";
  } catch {
    return "skipped";
  }
}

function writeRestoredFile(
  { files }: RestoreSources,
  { path, targetMode, status }: RestorePlanFile,
  bytes: Uint8Array,
  disk: FileSnapshot,
): void {
  mkdirSync(dirname(path), { recursive: true });
  // Where the chat wrote through a link, the link stays. One that came later leads to another's file.
  const place = disk.exists && status !== "conflict" ? realpathSync(path) : path;
  replaceFile(place, bytes, {
    mode: targetMode ?? disk.mode ?? 0o644,
    temporaryPath: `${place}.zundra-restore-${randomUUID()}.tmp`,
  });
  files.snapshotFile(path);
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
