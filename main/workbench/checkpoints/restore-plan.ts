import { dirname, resolve } from "node:path";
import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { ExchangedFile } from "@zundra/protocol/records/back-record";
import type { RestorePlan, RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import type { CheckpointFile, TurnRecord } from "@zundra/protocol/records/turn";
import { mapInSteps } from "@zundra/system/steps";
import type { BlobStore } from "./blob-store.ts";
import type { FileSnapshots } from "./file-snapshots.ts";
import { joinSteps, type Known, type Step, undoSteps } from "./file-undo.ts";
import { findModifyingChat, type RelatedChat } from "./modifying-chat.ts";
import { holdsMore, toldTexts } from "./told-changes.ts";
import {
  changesByPath,
  collectItemFileChanges,
  type NamedChange,
  relativePathOf,
  sortByPath,
} from "./turn-files.ts";
import { couldWriteUnnamedFiles, isWrittenByCommand } from "./writing-items.ts";

export type RestoredChat = Pick<ChatRecord, "id" | "turns"> & { cwd: string };

export interface RestoreSources {
  blobs: BlobStore;
  files: FileSnapshots;
}

/** A file of a plan, with what the undone turns did to it. */
export interface PlannedFile {
  file: RestorePlanFile;
  steps: Step[];
  movedFrom?: string | undefined;
}

/**
 * Tells what undoing the given turn and all later ones would do to each file that they changed. `earlier`: what an
 * exchange before these turns did, which is undone with them.
 */
export async function planRestore(
  sources: RestoreSources,
  chat: RestoredChat,
  turnId: string | undefined,
  others: readonly RelatedChat[],
  earlier: readonly ExchangedFile[] = [],
): Promise<{ plan: RestorePlan; planned: PlannedFile[] }> {
  const first = chat.turns.findIndex((turn) => turn.id === turnId);
  const turns = first === -1 ? [] : chat.turns.slice(first);
  const since = turns[0]?.startedAt ?? turns[0]?.checkpoint?.createdAt;
  const changes = await mapInSteps(turns, (turn) =>
    extractTurnFiles(sources, turn, chat.cwd, changedMeanwhile(turn, others, chat)),
  );
  const all = [...earlier.map((file) => exchangedFile(file, chat.cwd)), ...changes.flat()];
  const inspected = await mapInSteps(byPath(all).values(), (file) => inspect(sources, file));
  const planned = keepUnreturned(withoutReplacements(inspected)).map(({ file, steps }) => {
    if (file.status === "already-restored" || file.status === "clean") return { file, steps };
    const writer = findModifyingChat(file.path, file.diskHash, chat.id, since, others);
    const modifiedBy = writer && { modifiedByChatId: writer.id, modifiedByChatTitle: writer.title };
    return { file: { ...file, ...modifiedBy }, steps };
  });
  const busy =
    turns.length > 0
      ? others.find(
          (other) => other.id !== chat.id && other.cwd === chat.cwd && isChatActive(other),
        )
      : undefined;
  const files = sortByPath(planned.map(({ file }) => file));
  return { plan: summarize(chat.id, turnId ?? "", files, busy), planned };
}

/** A file that took the place of a folder keeps its files from coming back, and the other way round: what is there stays. */
function withoutReplacements(planned: PlannedFile[]): PlannedFile[] {
  const byPlace = new Map(planned.map((one) => [one.file.path, one]));
  const staying = new Set<PlannedFile>();
  for (const one of planned) {
    const above = foldersAbove(one.file.path).flatMap((folder) => byPlace.get(folder) ?? []);
    for (const other of above) staying.add(other.file.targetHash === null ? other : one);
  }
  return planned.filter((one) => !staying.has(one));
}

function foldersAbove(path: string): string[] {
  const folder = dirname(path);
  return folder === path ? [] : [folder, ...foldersAbove(folder)];
}

/** What can't go back to where it was has to stay where it is now. */
function keepUnreturned(planned: PlannedFile[]): PlannedFile[] {
  const byPlace = new Map(planned.map((one) => [one.file.path, one]));
  const isStuck = ({ file, movedFrom = "" }: PlannedFile, moves = 0): boolean => {
    const former = moves < planned.length ? byPlace.get(movedFrom) : undefined;
    return file.status === "conflict" || (former !== undefined && isStuck(former, moves + 1));
  };
  return planned.map((one) => {
    const isRemoved = one.file.targetHash === null && one.file.status !== "already-restored";
    return isRemoved && isStuck(one) ? { ...one, file: { ...one.file, status: "conflict" } } : one;
  });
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
  // Where there is no earlier copy, there is nothing to decide.
  const isAsked = files.some(({ status, doubt }) => status === "conflict" && doubt !== "no-copy");
  return {
    chatId,
    turnId,
    totalFiles: files.length,
    restorableCount,
    alreadyRestoredCount,
    cleanCount: count("clean"),
    mergeableCount,
    conflictCount,
    hasConflicts: isAsked || mergeableCount > 0 || (busy !== undefined && restorableCount > 0),
    ...(busy && { busyConflictChatId: busy.id, busyConflictChatTitle: busy.title }),
    files,
  };
}

/** What a turn did to a file. */
interface TurnFile extends Step, Pick<CheckpointFile, "path" | "relativePath" | "kind"> {
  mode?: number | undefined;
  /** A command may have written the file, or somebody else. */
  isUnsure: boolean;
  movedFrom?: string | undefined;
}

/** A turn that runs ends after all others. */
const endOf = ({ completedAt = "~" }: TurnRecord) => completedAt;

/** The files that agents of other chats say they changed while the turn ran. */
function changedMeanwhile(
  turn: TurnRecord,
  others: readonly RelatedChat[],
  { id, cwd }: RestoredChat,
): ReadonlySet<string> {
  const meanwhile = others
    .flatMap((other) => (other.id === id ? [] : (other.turns ?? [])))
    .filter((other) => other.startedAt < endOf(turn) && turn.startedAt < endOf(other));
  return new Set(meanwhile.flatMap(({ items }) => [...changesByPath(items, cwd).keys()]));
}

/** The files that a turn changed: as recorded when it ended, else as its items tell. */
async function extractTurnFiles(
  { blobs, files }: RestoreSources,
  { checkpoint, items, status }: TurnRecord,
  folder: string,
  othersFiles: ReadonlySet<string>,
): Promise<TurnFile[]> {
  if (checkpoint) {
    const canWriteAny = couldWriteUnnamedFiles(items);
    // The last change of a turn that was stopped may never have happened.
    const isTold = status === "completed";
    const told = collectItemFileChanges(items).map(({ path, movedFrom, ...one }) => ({
      ...one,
      path: resolve(folder, path),
      ...(movedFrom !== undefined && { movedFrom: resolve(folder, movedFrom) }),
    }));
    const toldByPath = byPath(told);
    const texts = isTold ? await toldTexts(blobs, checkpoint.files, told) : undefined;
    const removed = checkpoint.files.filter(({ kind }) => kind === "delete");
    const formerPaths = new Map(removed.map(({ beforeHash, path }) => [beforeHash, path]));
    const steps = await mapInSteps(checkpoint.files, (file) => {
      const changes = toldByPath.get(file.path);
      const isTheirs = othersFiles.has(file.path);
      // Somebody else's work stays.
      if (!changes && (isTheirs || !canWriteAny)) return [];
      const whole = stepOf(file);
      const isShared =
        changes &&
        (isTheirs || (isTold && holdsMore(blobs, whole, changes, texts?.get(file.path))));
      return (isShared ? ownSteps(whole, changes) : [whole]).map((step) => ({
        ...step,
        path: file.path,
        relativePath: file.relativePath || relativePathOf(folder, file.path),
        kind: file.kind,
        mode: file.beforeMode ?? file.afterMode,
        isUnsure: !changes && !isWrittenByCommand(items, file.path, blobs.readText(file.afterHash)),
        movedFrom:
          changes?.findLast(({ movedFrom }) => movedFrom)?.movedFrom ??
          (file.kind === "add" && file.afterHash ? formerPaths.get(file.afterHash) : undefined),
      }));
    });
    return steps.flat();
  }
  const named = changesByPath(items, folder);
  return mapInSteps(named, async ([path, { kind, diff }]) => {
    const { exists } = await files.snapshotFile(path);
    return {
      path,
      relativePath: relativePathOf(folder, path),
      kind,
      before: undefined,
      after: kind === "delete" && !exists ? null : undefined,
      // Agents call it an "add", too, when they write over a file.
      diff: kind === "add" ? undefined : diff,
      isUnsure: false,
    };
  });
}

const exchangedFile = ({ path, before, after }: ExchangedFile, folder: string): TurnFile => ({
  path,
  relativePath: relativePathOf(folder, path),
  kind: before ? (after ? "update" : "delete") : "add",
  before: before?.hash ?? null,
  after: after?.hash ?? null,
  mode: before?.mode ?? after?.mode,
  isUnsure: false,
});

/** A missing hash says that there was no file only where the kind says so, too. */
function stepOf({ kind, beforeHash, afterHash, reverseDiff }: CheckpointFile): Step {
  const before = beforeHash ?? (kind === "add" ? null : undefined);
  const after = afterHash ?? (kind === "delete" ? null : undefined);
  return { before, after, diff: reverseDiff };
}

/** What the agent itself did to a file that others changed at the same time: the record holds both. */
function ownSteps({ before }: Step, changes: readonly NamedChange[]): Step[] {
  return changes.map(({ kind, diff }, index) => ({
    before: index === 0 ? before : undefined,
    after: undefined,
    diff: kind === "add" ? undefined : diff,
  }));
}

function byPath<Change extends { path: string }>(changes: readonly Change[]) {
  const files = new Map<string, [Change, ...Change[]]>();
  for (const change of changes) {
    const known = files.get(change.path);
    if (known) known.push(change);
    else files.set(change.path, [change]);
  }
  return files;
}

async function inspect(
  sources: RestoreSources,
  changes: readonly [TurnFile, ...TurnFile[]],
): Promise<PlannedFile> {
  const [first] = changes;
  const { path, relativePath } = first;
  const left = changes.findLast(({ after }) => after !== undefined)?.after;
  const reverseDiffs = changes.flatMap(({ diff }) => diff ?? []);
  const steps = joinSteps(changes);
  const { exists, hash } = await sources.files.snapshotFile(path);
  // What can't be kept first must not be touched.
  const isLost = exists && hash === null;
  const isUnsure = changes.some((change) => change.isUnsure);
  const status = isLost
    ? "conflict"
    : isUnsure && first.before !== hash
      ? statusOfUnsure(first.before, exists)
      : statusOf(sources, first.before, steps, hash);
  const doubt = first.before === undefined ? "no-copy" : isUnsure ? "unnamed" : undefined;
  const file: RestorePlanFile = {
    path,
    relativePath,
    kind: netKind(first.kind, first.before, left),
    status,
    ...(status === "conflict" && doubt && { doubt }),
    targetHash: first.before ?? null,
    expectedCurrentHash: left ?? null,
    diskHash: hash,
    ...(first.mode !== undefined && { targetMode: first.mode }),
    ...(reverseDiffs.length > 0 && { reverseDiffs }),
  };
  return { file, steps, movedFrom: changes.find(({ movedFrom }) => movedFrom)?.movedFrom };
}

/** What is gone comes back: that loses nothing. Of what is there, the user must say whose it is. */
const statusOfUnsure = (target: Known, exists: boolean): RestorePlanFile["status"] =>
  !exists && target ? "clean" : "conflict";

function netKind(first: CheckpointFile["kind"], target: Known, left: Known) {
  if (typeof target === "string") return left === null ? "delete" : "update";
  return first === "add" ? "add" : "update";
}

function statusOf(
  { blobs }: RestoreSources,
  target: Known,
  steps: readonly Step[],
  disk: string | null,
): RestorePlanFile["status"] {
  if (target === disk) return "already-restored";
  const undone = undoSteps(blobs, steps, disk);
  if (!undone) return "conflict";
  return undone.isMerged ? "mergeable" : "clean";
}
