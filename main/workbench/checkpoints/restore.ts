import { randomUUID } from "node:crypto";
import { readFileSync, realpathSync } from "node:fs";
import type { ExchangedFile } from "@zundra/protocol/records/back-record";
import type { RestorePlan } from "@zundra/protocol/records/restore-plan";
import { mapInSteps } from "@zundra/system/steps";
import { type FileChange, type FileExchanges, storedFile } from "./file-exchange.ts";
import { undoSteps } from "./file-undo.ts";
import { freePlaceBeside } from "./free-place.ts";
import type { RelatedChat } from "./modifying-chat.ts";
import {
  type PlannedFile,
  planRestore,
  type RestoredChat,
  type RestoreSources,
} from "./restore-plan.ts";

/** "smart" keeps what others changed since; "force" puts every file back as it was; "none" touches no file. */
export type RestoreMode = "smart" | "force" | "none";

export interface Restore {
  chat: RestoredChat;
  /** The first turn that is undone; none where only `earlier` is. */
  turnId: string | undefined;
  mode: RestoreMode;
  others?: readonly RelatedChat[];
  /**
   * What an exchange before these turns did, which is undone with them. What of it can't be put back comes back beside
   * the newer file.
   */
  earlier?: readonly ExchangedFile[];
  /** Names the step in which this happens. */
  id?: string;
  /** Saves what belongs to the files. When it fails, they are as before. */
  commit?: (result: RestoreResult, files: readonly ExchangedFile[]) => void | Promise<void>;
}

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

/** What becomes of a file. */
type Fate = { change: FileChange; isMerged: boolean } | "skipped" | "unchanged";

export async function exchangeFiles(
  sources: RestoreSources & { exchanges: FileExchanges },
  restore: Restore,
): Promise<RestoreResult> {
  const { chat, turnId, mode, others = [], earlier = [], id = randomUUID(), commit } = restore;
  const { plan, planned } = await planRestore(sources, chat, turnId, others, earlier);
  const wereThere = new Map(earlier.map((file) => [file.path, file]));
  const fates = await mapInSteps(mode === "none" ? [] : planned, (file) =>
    fateOf(sources, file, mode, wereThere.get(file.file.path)),
  );
  const changes = fates.flatMap((fate) => (typeof fate === "object" ? fate.change : []));
  const exchange = { id, chatId: chat.id, folder: chat.cwd };
  return sources.exchanges.run(exchange, changes, async (changed) => {
    const done = new Set(changed);
    const isSkipped = (fate: Fate | undefined) =>
      fate === "skipped" || (typeof fate === "object" && !done.has(fate.change));
    const skipped = planned.filter((_file, index) => isSkipped(fates[index]));
    const result = {
      restoredFilesCount: changed.length,
      mergedFilesCount: fates.filter(
        (fate) => typeof fate === "object" && fate.isMerged && done.has(fate.change),
      ).length,
      skippedConflictCount: skipped.length,
      skippedFiles: skipped.map(({ file }) => file.relativePath),
      plan,
    };
    const files = changed.map(({ path, before, after }) => ({ path, before, after }));
    await commit?.(result, files);
    return result;
  });
}

async function fateOf(
  { blobs, files }: RestoreSources,
  { file, steps }: PlannedFile,
  mode: RestoreMode,
  earlier: ExchangedFile | undefined,
): Promise<Fate> {
  const { path, status, targetMode } = file;
  if (status === "already-restored") return "unchanged";
  // Stores what is there now, so that whatever is replaced can be found again.
  const disk = await files.snapshotFile(path);
  const before = storedFile(disk.hash, disk.mode);
  if (disk.exists && !before) return "skipped";
  const isClosed = mode === "smart" && (status === "conflict" || disk.hash !== file.diskHash);
  if (isClosed) {
    const lost = earlier?.before;
    return lost && blobs.readBlob(lost.hash) ? besideNewer(path, lost) : "skipped";
  }

  // What is gone has nothing that could be kept.
  const isWhole = mode === "force" || !disk.exists;
  const target = isWhole ? steps[0]?.before : undefined;
  const earlierBytes = blobs.readBlob(target ?? null);
  const undone =
    earlierBytes || target === null
      ? { content: earlierBytes, isMerged: false }
      : undoSteps(blobs, steps, disk.hash);
  if (!undone) return "skipped";
  const { content, isMerged } = undone;
  if (before) await blobs.secure(readFileSync(path));
  const hash = content && (await blobs.writeBlob(content));
  const after = storedFile(hash, targetMode ?? disk.mode);
  // Where the chat wrote through a link, the link stays. One that came later leads to another's file.
  const place = disk.exists && status !== "conflict" ? realpathSync(path) : path;
  return { change: { path, place, before, after }, isMerged };
}

function besideNewer(path: string, after: NonNullable<ExchangedFile["before"]>): Fate {
  const place = freePlaceBeside(path);
  return { change: { path: place, place, before: null, after }, isMerged: false };
}
