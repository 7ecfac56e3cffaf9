import { statSync } from "node:fs";
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { ChatScope } from "@zundra/protocol/records/choices";
import type { RestorePlan } from "@zundra/protocol/records/restore-plan";
import type { CheckpointFile, TurnCheckpoint, TurnRecord } from "@zundra/protocol/records/turn";
import { CancelledError } from "@zundra/system/limits";
import { mapInSteps } from "@zundra/system/steps";
import { BlobStore } from "./blob-store.ts";
import {
  type CloudPlaceholderTest,
  type FileSnapshot,
  FileSnapshots,
  FolderSnapshot,
} from "./file-snapshots.ts";
import { executeRestore, type RestoreMode, type RestoreResult } from "./restore.ts";
import type { RelatedChat } from "./modifying-chat.ts";
import { planRestore, type RestoredChat } from "./restore-plan.ts";
import { TemporaryFiles } from "./temporary-files.ts";
import { changesByPath, type NamedChange, relativePathOf, sortByPath } from "./turn-files.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";

/** Records which files each turn changes, and puts them back. */
export class CheckpointStore {
  readonly blobs: BlobStore;
  readonly files: FileSnapshots;
  readonly temporaryFiles: TemporaryFiles;
  /** What running turns found, by chat. */
  readonly #active = new Map<string, Promise<FolderSnapshot>>();
  /** The end of all that was asked for so far, by chat. */
  readonly #ends = new Map<string, Promise<unknown>>();

  constructor(root: string, isCloudPlaceholder: CloudPlaceholderTest) {
    this.blobs = new BlobStore(root);
    this.files = new FileSnapshots(this.blobs, isCloudPlaceholder);
    this.temporaryFiles = new TemporaryFiles(root);
  }

  /**
   * Records what a turn finds. Its agent may write only after that. Fails with a cancellation when the turn is
   * given up meanwhile, or begun anew.
   */
  async beginTurn(key: string, folder: string, scope: ChatScope): Promise<void> {
    const isWanted = () => this.#active.get(key) === found;
    const found = this.#inOrder(key, () => this.#snapshot(folder, scope, isWanted));
    this.#active.set(key, found);
    await found;
    if (!isWanted()) throw new CancelledError("The turn was given up before it began.");
  }

  /** Records files that a running turn is about to change, wherever they lie. It may change them after that. */
  async capturePaths(key: string, folder: string, paths: readonly unknown[]): Promise<void> {
    const found = this.#active.get(key) ?? Promise.resolve(new FolderSnapshot());
    this.#active.set(key, found);
    await this.#inOrder(key, async () => {
      const { files } = await found;
      for (const named of paths) {
        if (typeof named !== "string" || named.trim() === "") continue;
        const path = resolve(folder, named);
        if (!files.has(path)) files.set(path, await this.files.snapshotFile(path));
      }
    });
  }

  discardActiveTurn(key: string): void {
    this.#active.delete(key);
  }

  /** Notes on the turn which files it changed. */
  async finalizeTurn(
    key: string,
    turn: TurnRecord | undefined,
    folder: string,
    scope: ChatScope,
  ): Promise<TurnCheckpoint | undefined> {
    const found = this.#active.get(key);
    this.#active.delete(key);
    return this.#inOrder(key, async () => {
      // Without its start, a turn that is looked at again can only seem to have changed less.
      if (turn && (found || !turn.checkpoint)) {
        await this.#record(turn, (await found) ?? new FolderSnapshot(), folder, scope);
      }
      return turn?.checkpoint;
    });
  }

  planRestore(
    chat: RestoredChat,
    turnId: string,
    others: readonly RelatedChat[] = [],
  ): Promise<RestorePlan> {
    return this.#inOrder(chat.id, async () => {
      const { plan } = await planRestore(this, chat, turnId, others);
      return plan;
    });
  }

  executeRestore(
    chat: RestoredChat,
    turnId: string,
    mode: RestoreMode,
    others: readonly RelatedChat[] = [],
  ): Promise<RestoreResult> {
    return this.#inOrder(chat.id, () => executeRestore(this, chat, turnId, mode, others));
  }

  /** Gives up all turns that were not finalized, and ends when nothing is read or written any more. */
  async stop(): Promise<void> {
    this.#active.clear();
    await Promise.all(this.#ends.values());
  }

  /** So that no turn of a chat begins while the one before it is still being recorded, or undone. */
  #inOrder<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const result = (this.#ends.get(key) ?? Promise.resolve()).then(work);
    const end = Promise.allSettled([result]).finally(() => {
      if (this.#ends.get(key) === end) this.#ends.delete(key);
    });
    this.#ends.set(key, end);
    return result;
  }

  async #snapshot(
    folder: string,
    scope: ChatScope,
    isWanted?: () => boolean,
  ): Promise<FolderSnapshot> {
    return shouldWalkWorkspace(folder, scope)
      ? this.files.walkDirectory(folder, isWanted)
      : new FolderSnapshot();
  }

  async #record(
    turn: TurnRecord,
    before: FolderSnapshot,
    folder: string,
    scope: ChatScope,
  ): Promise<void> {
    const after = await this.#snapshot(folder, scope);
    const changes = changesByPath(turn.items, folder);
    const paths = new Set([...before.files.keys(), ...after.files.keys(), ...changes.keys()]);
    const compared = await mapInSteps(paths, async (path) => {
      const change = await this.#compare(path, before, after, changes.get(path));
      return change ? [{ path, relativePath: relativePathOf(folder, path), ...change }] : [];
    });
    const files = sortByPath(compared.flat());
    // Changes that the agent took back itself leave nothing to undo, and that has to be known.
    if (files.length === 0 && changes.size === 0) return;
    turn.checkpoint = { turnId: turn.id, createdAt: new Date().toISOString(), files };
  }

  /** How the file differs from what the turn found, if it does or an item says that it was changed. */
  async #compare(
    path: string,
    before: FolderSnapshot,
    after: FolderSnapshot,
    change: NamedChange | undefined,
  ): Promise<Omit<CheckpointFile, "path" | "relativePath"> | undefined> {
    const found = before.files.get(path);
    const wasMissing = !found && before.lacks(path);
    const wasOther = before.reached.has(path);
    // Nobody looked at the file before, and nothing says that the turn touched it.
    if (!found && !wasMissing && !wasOther && !change) return undefined;
    // A link that the turn put in a file's place leads to content that is not its work.
    const isReplaced = found && !wasOther && after.reached.has(path);
    const left: FileSnapshot = isReplaced
      ? { exists: true, hash: null }
      : (after.files.get(path) ?? (await this.files.snapshotFile(path)));
    const origin = found
      ? { isNew: !found.exists, hash: found.hash }
      : await this.#deduceOrigin(left.hash, change, wasMissing);
    if (origin.isNew && !left.exists) return undefined;
    if (origin.hash === left.hash && (found || !change)) return undefined;
    const isProven = found || origin.isNew || change?.kind !== "add";
    const diff = isProven ? change?.diff : undefined;
    return {
      kind: kindOf(origin.isNew, left.exists, found ? undefined : change),
      beforeHash: origin.hash,
      afterHash: left.hash,
      ...(found?.mode !== undefined && { beforeMode: found.mode }),
      ...(left.mode !== undefined && { afterMode: left.mode }),
      ...(diff !== undefined && { reverseDiff: diff }),
    };
  }

  /**
   * What a file was that the turn's start did not record, from the diff that an item gives. An "add" proves
   * nothing: agents call it so, too, when they write over a file.
   */
  async #deduceOrigin(hash: string | null, change: NamedChange | undefined, wasMissing: boolean) {
    if (wasMissing) return { isNew: true, hash: null };
    const isTold = change?.diff !== undefined && change.kind !== "add";
    const text = isTold ? this.blobs.readText(hash) : null;
    if (text === null) return { isNew: false, hash: null };
    const earlier = applyReverseUnifiedDiff(text, change?.diff);
    return {
      isNew: false,
      hash: earlier === null ? null : await this.blobs.writeBlob(Buffer.from(earlier)),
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
