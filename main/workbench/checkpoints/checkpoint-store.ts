import { statSync } from "node:fs";
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { ChatScope } from "@zundra/protocol/records/choices";
import type { RestorePlan } from "@zundra/protocol/records/restore-plan";
import type { CheckpointFile, TurnCheckpoint, TurnRecord } from "@zundra/protocol/records/turn";
import { BlobStore } from "./blob-store.ts";
import {
  type CloudPlaceholderTest,
  type FileSnapshot,
  FileSnapshots,
  FolderSnapshot,
} from "./file-snapshots.ts";
import { executeRestore, type RestoreMode, type RestoreResult } from "./restore.ts";
import { planRestore, type RelatedChat, type RestoredChat } from "./restore-plan.ts";
import {
  changesByPath,
  isWholeFile,
  type NamedChange,
  relativePathOf,
  sortByPath,
} from "./turn-files.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";

/** Records which files each turn changes, and puts them back. */
export class CheckpointStore {
  readonly blobs: BlobStore;
  readonly files: FileSnapshots;
  /** What running turns found, by chat. */
  readonly #active = new Map<string, FolderSnapshot>();

  constructor(root: string, isCloudPlaceholder: CloudPlaceholderTest) {
    this.blobs = new BlobStore(root);
    this.files = new FileSnapshots(this.blobs, isCloudPlaceholder);
  }

  beginTurn(key: string, folder: string, scope: ChatScope): void {
    this.#active.set(key, this.#snapshot(folder, scope));
  }

  /** Records files that a running turn is about to change, wherever they lie. */
  capturePaths(key: string, folder: string, paths: readonly unknown[]): void {
    const found = this.#active.get(key) ?? new FolderSnapshot();
    this.#active.set(key, found);
    for (const named of paths) {
      if (typeof named !== "string" || named.trim() === "") continue;
      const path = resolve(folder, named);
      if (!found.files.has(path)) found.files.set(path, this.files.snapshotFile(path));
    }
  }

  discardActiveTurn(key: string): void {
    this.#active.delete(key);
  }

  /** Notes on the turn which files it changed. */
  finalizeTurn(
    key: string,
    turn: TurnRecord | undefined,
    folder: string,
    scope: ChatScope,
  ): TurnCheckpoint | undefined {
    const found = this.#active.get(key);
    this.#active.delete(key);
    // Without its start, a turn that is looked at again can only seem to have changed less.
    if (!turn || (turn.checkpoint && !found)) return turn?.checkpoint;
    const before = found ?? new FolderSnapshot();
    const after = this.#snapshot(folder, scope);
    const changes = changesByPath(turn.items, folder);
    const paths = new Set([...before.files.keys(), ...after.files.keys(), ...changes.keys()]);
    const files = [...paths].flatMap((path) => {
      const change = this.#compare(path, before, after, changes.get(path));
      return change ? { path, relativePath: relativePathOf(folder, path), ...change } : [];
    });
    if (files.length > 0) {
      const createdAt = new Date().toISOString();
      turn.checkpoint = { turnId: turn.id, createdAt, files: sortByPath(files) };
    }
    return turn.checkpoint;
  }

  planRestore(
    chat: RestoredChat,
    turnId: string,
    others: readonly RelatedChat[] = [],
  ): RestorePlan {
    return planRestore(this, chat, turnId, others);
  }

  executeRestore(
    chat: RestoredChat,
    turnId: string,
    mode: RestoreMode,
    others: readonly RelatedChat[] = [],
  ): RestoreResult {
    return executeRestore(this, chat, turnId, mode, others);
  }

  #snapshot(folder: string, scope: ChatScope): FolderSnapshot {
    return shouldWalkWorkspace(folder, scope)
      ? this.files.walkDirectory(folder)
      : new FolderSnapshot();
  }

  /** How the file differs from what the turn found, if it does or an item says that it was changed. */
  #compare(
    path: string,
    before: FolderSnapshot,
    after: FolderSnapshot,
    change: NamedChange | undefined,
  ): Omit<CheckpointFile, "path" | "relativePath"> | undefined {
    const found = before.files.get(path);
    const wasMissing = !found && before.lacks(path);
    const wasOther = before.reached.has(path);
    // Nobody looked at the file before, and nothing says that the turn touched it.
    if (!found && !wasMissing && !wasOther && !change) return undefined;
    // A link that the turn put in a file's place leads to content that is not its work.
    const isReplaced = found && !wasOther && after.reached.has(path);
    const left: FileSnapshot = isReplaced
      ? { exists: true, hash: null }
      : (after.files.get(path) ?? this.files.snapshotFile(path));
    const origin = found
      ? { isNew: !found.exists, hash: found.hash }
      : this.#deduceOrigin(left.hash, change, wasMissing);
    if (origin.hash === left.hash && (found || !change)) return undefined;
    return {
      kind: kindOf(origin.isNew, left.exists, found ? undefined : change),
      beforeHash: origin.hash,
      afterHash: left.hash,
      ...(found?.mode !== undefined && { beforeMode: found.mode }),
      ...(left.mode !== undefined && { afterMode: left.mode }),
      ...(change?.diff !== undefined && { reverseDiff: change.diff }),
    };
  }

  /** What a file was that the turn's start did not record, from the diff that an item gives. */
  #deduceOrigin(hash: string | null, change: NamedChange | undefined, wasMissing: boolean) {
    if (wasMissing) return { isNew: true, hash: null };
    const text = change?.diff === undefined ? null : this.blobs.readText(hash);
    if (text === null) return { isNew: false, hash: null };
    if (change?.kind === "add" && isWholeFile(text, change.diff))
      return { isNew: true, hash: null };
    const earlier = applyReverseUnifiedDiff(text, change?.diff);
    return {
      isNew: false,
      hash: earlier === null ? null : this.blobs.writeBlob(Buffer.from(earlier)),
    };
  }
}

/** A file is only called new or deleted when that is certain: restoring removes new files. */
function kindOf(isNew: boolean, exists: boolean, change?: NamedChange): CheckpointFile["kind"] {
  if (isNew) return "add";
  if (exists) return "update";
  return change?.kind === "add" ? "add" : "delete";
}

/** Whole computers and home folders are too large to look through at every turn. */
export function shouldWalkWorkspace(folder: string, scope: ChatScope): boolean {
  if (scope === "computer" || resolve(folder) === homedir()) return false;
  try {
    return statSync(folder).isDirectory();
  } catch {
    return false;
  }
}
