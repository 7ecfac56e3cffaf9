import { existsSync, lstatSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { ChatScope } from "@zundra/protocol/records/choices";
import type { RestorePlan } from "@zundra/protocol/records/restore-plan";
import type { CheckpointFile, TurnCheckpoint, TurnRecord } from "@zundra/protocol/records/turn";
import { CancelledError } from "@zundra/system/limits";
import { mapInSteps } from "@zundra/system/steps";
import { type CloudFiles, noCloudFiles } from "../../platform/cloud-placeholders.ts";
import { BlobStore } from "./blob-store.ts";
import { type FileSnapshot, FileSnapshots, FolderSnapshot, isSameFile } from "./file-snapshots.ts";
import { type Exchange, FileExchanges } from "./file-exchange.ts";
import type { RelatedChat } from "./modifying-chat.ts";
import { exchangeFiles, type Restore, type RestoreResult } from "./restore.ts";
import { planRestore, type RestoredChat } from "./restore-plan.ts";
import { RunningTurns } from "./running-turns.ts";
import { changesByPath, type NamedChange, relativePathOf, sortByPath } from "./turn-files.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";
import type { WritingTimes } from "./writing-times.ts";

/** What a turn found, while it runs. */
interface ActiveTurn {
  found: Promise<FolderSnapshot>;
  save: (found: FolderSnapshot) => Promise<void>;
}

/** A turn of a chat, and how to save it. */
export interface FoundTurn {
  turn: TurnRecord;
  save: () => void;
}

/** Records which files each turn changes, and puts them back. */
export class CheckpointStore {
  readonly blobs: BlobStore;
  readonly files: FileSnapshots;
  readonly #exchanges: FileExchanges;
  readonly #running: RunningTurns;
  /** By chat. */
  readonly #active = new Map<string, ActiveTurn>();
  /** The end of all that was asked for so far, by chat. */
  readonly #ends = new Map<string, Promise<unknown>>();

  constructor(
    root: string,
    {
      cloudFiles = noCloudFiles,
      onProblem = () => undefined,
    }: { cloudFiles?: CloudFiles; onProblem?: (error: unknown) => void } = {},
  ) {
    this.blobs = new BlobStore(root);
    this.files = new FileSnapshots(this.blobs, cloudFiles);
    this.#exchanges = new FileExchanges(root, this.blobs, onProblem);
    this.#running = new RunningTurns(root);
  }

  /**
   * Records what a turn finds. Its agent may write only after that. Fails with a cancellation when the turn is
   * given up meanwhile, or begun anew. With the turn's id, what it found outlives the program.
   */
  async beginTurn(key: string, folder: string, scope: ChatScope, turnId?: string): Promise<void> {
    const save = async (found: FolderSnapshot) => {
      if (turnId !== undefined) await this.#running.save(key, { turnId, folder, scope }, found);
    };
    const isWanted = () => this.#active.get(key) === turn;
    const found = this.#inOrder(key, async () => {
      const snapshot = await this.#snapshot(folder, scope, isWanted);
      if (isWanted()) await save(snapshot);
      return snapshot;
    });
    const turn = { found, save };
    this.#active.set(key, turn);
    await found;
    if (!isWanted()) throw new CancelledError("The turn was given up before it began.");
  }

  /** Records files that a running turn is about to change, wherever they lie. It may change them after that. */
  async capturePaths(key: string, folder: string, paths: readonly unknown[]): Promise<void> {
    const turn = this.#active.get(key) ?? {
      found: Promise.resolve(new FolderSnapshot()),
      save: async () => undefined,
    };
    this.#active.set(key, turn);
    await this.#inOrder(key, async () => {
      const found = await turn.found;
      let isNews = false;
      for (const named of paths) {
        if (typeof named !== "string" || named.trim() === "") continue;
        const path = resolve(folder, named);
        if (found.files.has(path)) continue;
        // That there was nothing is known already.
        isNews ||= !found.lacks(path);
        found.files.set(path, await this.files.snapshotFile(path));
      }
      if (isNews && this.#active.get(key) === turn) await turn.save(found);
    });
  }

  discardActiveTurn(key: string): void {
    this.#active.delete(key);
    this.#running.remove(key);
  }

  /** Notes on the turn which files it changed. `times`: when it can have written files that no item names. */
  async finalizeTurn(
    key: string,
    turn: TurnRecord | undefined,
    folder: string,
    scope: ChatScope,
    times?: WritingTimes,
  ): Promise<TurnCheckpoint | undefined> {
    const active = this.#active.get(key);
    this.#active.delete(key);
    return this.#inOrder(key, async () => {
      // Without its start, a turn that is looked at again can only seem to have changed less.
      if (turn && (active || !turn.checkpoint)) {
        const found = (await active?.found) ?? new FolderSnapshot();
        await this.#record(turn, found, folder, scope, times);
      }
      if (!this.#active.has(key)) this.#running.remove(key);
      return turn?.checkpoint;
    });
  }

  /**
   * Puts right what a killed program left: exchanges of files that were under way, and turns whose changes nobody
   * recorded. To be called before anybody works with files.
   */
  recover(
    isCommitted: (exchange: Exchange) => boolean,
    findTurn: (chatId: string, turnId: string) => Promise<FoundTurn | undefined>,
  ): Promise<unknown> {
    this.#exchanges.recover(isCommitted);
    const recorded = this.#running.list().map((chatId) =>
      this.#inOrder(chatId, async () => {
        const left = this.#running.read(chatId);
        const found = left && (await findTurn(chatId, left.turnId));
        if (found && !found.turn.checkpoint) {
          await this.#record(found.turn, left.found, left.folder, left.scope);
          found.save();
        }
        this.#running.remove(chatId);
      }),
    );
    return Promise.allSettled(recorded);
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

  /** Takes back what turns did to files, and saves what belongs to that: both or neither. */
  executeRestore(restore: Restore): Promise<RestoreResult> {
    const { blobs, files } = this;
    const sources = { blobs, files, exchanges: this.#exchanges };
    return this.#inOrder(restore.chat.id, () => exchangeFiles(sources, restore));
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
    times?: WritingTimes,
  ): Promise<void> {
    const after = await this.#snapshot(folder, scope);
    const changes = changesByPath(turn.items, folder);
    const paths = new Set([...before.files.keys(), ...after.files.keys(), ...changes.keys()]);
    const compared = await mapInSteps(paths, async (path) => {
      const named = changes.get(path);
      const change = await this.#compare(path, before, after, named);
      const isOthers = change && !named && times && !times.include(changedAt(path));
      return change && !isOthers
        ? [{ path, relativePath: relativePathOf(folder, path), ...change }]
        : [];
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
    const isKept = !found?.stamp;
    const known = after.files.get(path);
    const seen: FileSnapshot = isReplaced
      ? { exists: true, hash: null }
      : known && Boolean(known.hash) === isKept
        ? known
        : await this.files.snapshotFile(path, isKept);
    if (found && isSameFile(found, seen)) return undefined;
    const left = isKept ? seen : await this.files.snapshotFile(path);
    const origin = found
      ? { isNew: !found.exists, hash: found.hash }
      : await this.#deduceOrigin(left.hash, change, wasMissing);
    if (origin.isNew && !left.exists) return undefined;
    if (!found && !change && origin.hash === left.hash) return undefined;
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

/** Nothing for a file that is gone, even if another one stands where its folder was. */
const changedAt = (path: string) =>
  existsSync(path) ? lstatSync(path, { throwIfNoEntry: false })?.ctimeMs : undefined;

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
