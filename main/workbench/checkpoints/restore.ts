import { mkdirSync, readFileSync, realpathSync, rmdirSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import type { RestorePlan, RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import { replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { mapInSteps } from "@zundra/system/steps";
import { isInside } from "../../files/inside.ts";
import type { FileSnapshot } from "./file-snapshots.ts";
import { undoSteps } from "./file-undo.ts";
import type { RelatedChat } from "./modifying-chat.ts";
import {
  type PlannedFile,
  planRestore,
  type RestoredChat,
  type RestoreSources,
} from "./restore-plan.ts";
import type { TemporaryFiles } from "./temporary-files.ts";

/** "smart" keeps what others changed since; "force" puts every file back as it was. */
export type RestoreMode = "smart" | "force";

export interface RestoreResult {
  /** Files written or removed. */
  restoredFilesCount: number;
  /** Those of them in which others' later changes were kept. */
  mergedFilesCount: number;
  /** Files left alone, and how they are called in the chat's folder. */
  skippedConflictCount: number;
  skippedFiles: readonly string[];
  plan: RestorePlan;
}

type Outcome = "restored" | "merged" | "skipped" | "unchanged";

interface RestoreOptions extends RestoreSources {
  temporaryFiles: TemporaryFiles;
  mode: RestoreMode;
  /** The chat's. */
  folder: string;
}

export async function executeRestore(
  sources: RestoreSources & { temporaryFiles: TemporaryFiles },
  chat: RestoredChat,
  turnId: string,
  mode: RestoreMode,
  others: readonly RelatedChat[],
): Promise<RestoreResult> {
  const { plan, planned } = await planRestore(sources, chat, turnId, others);
  const folders = planned.map(({ file }) => dirname(realPlace(file.path)));
  const outcomes = await sources.temporaryFiles.use(folders, (name) =>
    mapInSteps(planned, (file) => restoreFile({ ...sources, mode, folder: chat.cwd }, file, name)),
  );
  const count = (outcome: Outcome) => outcomes.filter((value) => value === outcome).length;
  return {
    restoredFilesCount: count("restored") + count("merged"),
    mergedFilesCount: count("merged"),
    skippedConflictCount: count("skipped"),
    skippedFiles: planned
      .filter((_file, index) => outcomes[index] === "skipped")
      .map(({ file }) => file.relativePath),
    plan,
  };
}

async function restoreFile(
  options: RestoreOptions,
  { file, steps }: PlannedFile,
  temporaryName: string,
): Promise<Outcome> {
  const { blobs, files, mode, folder } = options;
  if (file.status === "already-restored") return "unchanged";
  // Stores what is there now, so that whatever the restore replaces can be found again.
  const disk = await files.snapshotFile(file.path);
  if (steps.length === 0 || (disk.exists && disk.hash === null)) return "skipped";
  if (mode === "smart" && (file.status === "conflict" || disk.hash !== file.diskHash)) {
    return "skipped";
  }
  const target = mode === "force" ? steps[0]?.before : undefined;
  const earlier = target === null ? null : blobs.readBlob(target ?? null);
  const undone =
    earlier || target === null
      ? { content: earlier, isMerged: false }
      : undoSteps(blobs, steps, disk.hash);
  if (!undone) return mode === "smart" ? "skipped" : "unchanged";
  try {
    if (disk.exists) await blobs.secure(readFileSync(file.path));
    if (undone.content === null) removeAddedFile(options, file.path, disk, folder);
    else writeRestoredFile(file, undone.content, disk, temporaryName);
  } catch (error) {
    if (error instanceof ChangedMeanwhileError) return "skipped";
    throw error;
  }
  await files.snapshotFile(file.path);
  return undone.isMerged ? "merged" : "restored";
}

/** Somebody has saved the file since its content was stored. */
class ChangedMeanwhileError extends Error {
  override name = "ChangedMeanwhileError";
}

function checkUnchanged(path: string, { exists, hash }: FileSnapshot): void {
  const now = readIfThere(path);
  const isSame = exists ? now !== undefined && sha256(now) === hash : now === undefined;
  if (!isSame) throw new ChangedMeanwhileError(`${path} was changed while it was restored.`);
}

function readIfThere(path: string): Uint8Array | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

function writeRestoredFile(
  { path, targetMode, status }: RestorePlanFile,
  bytes: Uint8Array,
  disk: FileSnapshot,
  temporaryName: string,
): void {
  mkdirSync(dirname(path), { recursive: true });
  // Where the chat wrote through a link, the link stays. One that came later leads to another's file.
  const place = disk.exists && status !== "conflict" ? realpathSync(path) : path;
  replaceFile(place, bytes, {
    mode: targetMode ?? disk.mode ?? 0o644,
    temporaryPath: join(dirname(place), temporaryName),
    beforeReplace: () => checkUnchanged(path, disk),
  });
}

/** Removes a file that the chat added, and then the folders above it that hold nothing more. */
function removeAddedFile(
  { files }: RestoreSources,
  path: string,
  disk: FileSnapshot,
  folder: string,
): void {
  checkUnchanged(path, disk);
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

function realPlace(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
