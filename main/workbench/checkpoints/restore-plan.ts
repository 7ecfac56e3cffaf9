import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { RestorePlan, RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import type { CheckpointFile, TurnRecord } from "@zundra/protocol/records/turn";
import type { BlobStore } from "./blob-store.ts";
import type { FileSnapshot, FileSnapshots } from "./file-snapshots.ts";
import { findModifyingChat } from "./modifying-chat.ts";
import { mapInSteps } from "./steps.ts";
import { threeWayReverseMerge } from "./three-way-merge.ts";
import { changesByPath, isWholeFile, relativePathOf, sortByPath } from "./turn-files.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";

export type RestoredChat = Pick<ChatRecord, "id" | "turns"> & { cwd: string };

/** Another chat of the same folder; rows of the chat list have no turns. */
export type RelatedChat = Pick<ChatRecord, "id" | "title" | "cwd" | "status" | "updatedAt"> & {
  turns?: readonly TurnRecord[];
};

export interface RestoreSources {
  blobs: BlobStore;
  files: FileSnapshots;
}

/** What the undone turns did to one file, taken together. */
interface Transition {
  path: string;
  relativePath: string;
  firstKind: CheckpointFile["kind"];
  targetHash: string | null;
  targetMode: number | undefined;
  /** What the chat left, as far as that is known. */
  leftHash: string | null;
  /** A later turn may have left something else. */
  isUnsure: boolean;
  reverseDiffs: string[];
}

/** Tells what undoing the given turn and all later ones would do to each file that they changed. */
export async function planRestore(
  sources: RestoreSources,
  chat: RestoredChat,
  turnId: string,
  others: readonly RelatedChat[],
): Promise<RestorePlan> {
  const first = chat.turns.findIndex((turn) => turn.id === turnId);
  const turns = first === -1 ? [] : chat.turns.slice(first);
  const since = turns[0]?.startedAt ?? turns[0]?.checkpoint?.createdAt;
  const changes = await mapInSteps(turns, (turn) => extractTurnFiles(sources, turn, chat.cwd));
  const files = await mapInSteps(foldChanges(changes.flat(), chat.cwd), async (transition) => {
    const file = await inspect(sources, transition);
    if (file.status === "already-restored" || file.status === "clean") return file;
    const writer = findModifyingChat(file.path, file.diskHash, chat.id, since, others);
    if (!writer) return file;
    return { ...file, modifiedByChatId: writer.id, modifiedByChatTitle: writer.title };
  });
  const isBusy = (other: RelatedChat) => other.status === "running" || other.status === "waiting";
  const busy =
    turns.length > 0
      ? others.find((other) => other.id !== chat.id && other.cwd === chat.cwd && isBusy(other))
      : undefined;
  return summarize(chat.id, turnId, sortByPath(files), busy);
}

function summarize(
  chatId: string,
  turnId: string,
  files: RestorePlanFile[],
  busy: RelatedChat | undefined,
): RestorePlan {
  const count = (status: RestorePlanFile["status"]) =>
    files.filter((file) => file.status === status).length;
  const alreadyRestoredCount = count("already-restored");
  const restorableCount = files.length - alreadyRestoredCount;
  const mergeableCount = count("mergeable");
  const conflictCount = count("conflict");
  return {
    chatId,
    turnId,
    totalFiles: files.length,
    restorableCount,
    alreadyRestoredCount,
    cleanCount: count("clean"),
    mergeableCount,
    conflictCount,
    hasConflicts:
      conflictCount > 0 || mergeableCount > 0 || (busy !== undefined && restorableCount > 0),
    ...(busy && { busyConflictChatId: busy.id, busyConflictChatTitle: busy.title }),
    files,
  };
}

/** What a turn left of a file is not always known. */
type TurnFile = Omit<CheckpointFile, "afterHash"> & { afterHash: string | null | undefined };

/** The files that a turn changed: as recorded when it ended, else as its items tell. */
async function extractTurnFiles(
  { blobs, files }: RestoreSources,
  turn: TurnRecord,
  folder: string,
): Promise<TurnFile[]> {
  if (turn.checkpoint && turn.checkpoint.files.length > 0) return turn.checkpoint.files;
  return mapInSteps(changesByPath(turn.items, folder), async ([path, { kind, diff }]) => {
    const { exists, hash } = await files.snapshotFile(path);
    const isAsTold =
      kind === "delete" ? !exists : kind === "add" && isWholeFile(blobs.readText(hash), diff);
    return {
      path,
      relativePath: relativePathOf(folder, path),
      kind,
      beforeHash: null,
      afterHash: isAsTold ? hash : undefined,
      ...(diff !== undefined && { reverseDiff: diff }),
    };
  });
}

function foldChanges(changes: readonly TurnFile[], folder: string): Transition[] {
  const transitions = new Map<string, Transition>();
  for (const change of changes) {
    const known = transitions.get(change.path) ?? {
      path: change.path,
      relativePath: change.relativePath || relativePathOf(folder, change.path),
      firstKind: change.kind,
      targetHash: change.beforeHash,
      targetMode: change.beforeMode ?? change.afterMode,
      leftHash: null,
      isUnsure: false,
      reverseDiffs: [],
    };
    known.isUnsure = change.afterHash === undefined;
    if (change.afterHash !== undefined) known.leftHash = change.afterHash;
    if (change.reverseDiff !== undefined) known.reverseDiffs.push(change.reverseDiff);
    transitions.set(change.path, known);
  }
  return [...transitions.values()];
}

async function inspect(sources: RestoreSources, transition: Transition): Promise<RestorePlanFile> {
  const { path, relativePath, targetHash, targetMode, leftHash, reverseDiffs } = transition;
  const disk = await sources.files.snapshotFile(path);
  return {
    path,
    relativePath,
    kind: netKind(transition),
    status: statusOf(sources, transition, disk),
    targetHash,
    expectedCurrentHash: leftHash,
    diskHash: disk.hash,
    ...(targetMode !== undefined && { targetMode }),
    ...(reverseDiffs.length > 0 && { reverseDiffs }),
  };
}

function netKind({ firstKind, targetHash, leftHash }: Transition): CheckpointFile["kind"] {
  if (targetHash !== null) return leftHash === null ? "delete" : "update";
  return firstKind === "add" ? "add" : "update";
}

function statusOf(
  { blobs }: RestoreSources,
  { firstKind, targetHash, leftHash, isUnsure, reverseDiffs }: Transition,
  disk: FileSnapshot,
): RestorePlanFile["status"] {
  // What can't be kept first must not be touched.
  if (disk.exists && disk.hash === null) return "conflict";
  if (firstKind === "add" || targetHash !== null) {
    if (disk.hash === targetHash) return "already-restored";
    if (disk.hash === leftHash) return "clean";
  } else if (reverseDiffs.length > 0 && disk.hash !== null) {
    return undoDiffs(blobs.readText(disk.hash), reverseDiffs) === null ? "conflict" : "clean";
  }
  if (isUnsure) return "conflict";
  const merged = mergeUndo(blobs, { targetHash, leftHash, diskHash: disk.hash });
  return merged === null ? "conflict" : "mergeable";
}

/** The text before the changes that the diffs tell of, oldest first; null when one doesn't fit. */
export function undoDiffs(text: string | null, diffs: readonly string[]): string | null {
  return diffs.reduceRight<string | null>(
    (later, diff) => (later === null ? null : applyReverseUnifiedDiff(later, diff)),
    text,
  );
}

/** The file without the chat's change but with everyone else's; null when that can't be had. */
export function mergeUndo(
  blobs: BlobStore,
  hashes: { targetHash: string | null; leftHash: string | null; diskHash: string | null },
): string | null {
  const left = blobs.readText(hashes.leftHash);
  const target = blobs.readText(hashes.targetHash);
  const disk = blobs.readText(hashes.diskHash);
  if (left === null || target === null || disk === null) return null;
  return threeWayReverseMerge(left, target, disk);
}
