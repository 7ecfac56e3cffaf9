import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import type { Clock } from "@zundra/system/clock";
import { inBackground } from "../../in-background.ts";
import {
  type BridgeContext,
  BridgeError,
  type FolderSync,
  isShared,
  type LiveMount,
  type MountRecord,
} from "../context.ts";
import type { BridgeConnection } from "../connection.ts";
import { isInPlace } from "../mount-admission.ts";
import type { Mounts } from "../mounts.ts";
import { watchMount } from "../mount-watch.ts";
import { updateGitMetadata } from "../provisioning.ts";
import { backupFolder } from "../rollback.ts";
import type { Truncation } from "../worker/scan.ts";
import type { PassResult } from "./engine/cloud-pass.ts";
import type { FolderOrder, SyncOrders } from "./engine/sync-orders.ts";
import { type AnsweredCalls, answerServiceCalls } from "./service-calls.ts";
import { syncFolder } from "./known-files.ts";
import { ConflictsFound, SyncEngine } from "./sync-engine.ts";

/** After so many passes a folder that is on its way to the cloud should hold still. */
const mostPasses = 9;

/** The first pause after a failure that may pass by itself. Each further one is twice as long, up to the longest. */
const retryMs = 15_000;
const longestRetryMs = 600_000;
const passing =
  /^(?:workspace_(?:unreachable|upload_failed|changed_during_sync|integrity|sync_failed|http_(?:429|5\d\d))|invalid_workspace_(?:blob|pack)|storage_quota_exceeded|device_storage_full|offline)$/;

export interface CloudFoldersOptions {
  context: BridgeContext;
  blobHostSuffix: string;
  clock: Clock;
  mounts: Mounts;
  connection: BridgeConnection;
}

/** What is known of a folder that the cloud has too, for as long as it is open. */
interface SyncedMount {
  mount: LiveMount;
  engine: SyncEngine;
  pass: Promise<void> | undefined;
  isQueued: boolean;
  /** Counts changes of the folder; `seen` is the count at the last pass that went well. */
  generation: number;
  seen: number;
  lastError?: string | undefined;
  leftOut: readonly string[];
  hasUnusedRules: boolean;
  truncation?: Truncation | undefined;
  /** Places in the folder whose disks weren't there. */
  missingDisks: readonly string[];
  conflicts: readonly SyncConflict[];
  /** Passes in a row that failed without anything being wrong with the folder. */
  failures: number;
  stopRetry: () => void;
  stopWatching: () => void;
}

/** Keeps mounted folders and the cloud in step, and lets folders come and go there. */
export class CloudFolders implements FolderSync {
  readonly #options: CloudFoldersOptions;
  readonly #calls: AnsweredCalls;
  readonly #synced = new Map<string, SyncedMount>();
  /** Plain copies of secrets may lie there for a moment. */
  readonly #staging: string;

  constructor(options: CloudFoldersOptions) {
    this.#options = options;
    const { context, blobHostSuffix } = options;
    this.#calls = answerServiceCalls({ context, blobHostSuffix });
    const staging = join(context.folder, "staging");
    rmSync(staging, { recursive: true, force: true });
    this.#staging = join(staging, randomUUID());
  }

  status(workspaceId: string): ReturnType<FolderSync["status"]> {
    const synced = this.#synced.get(workspaceId);
    if (!synced) return { syncing: false };
    const { pass, lastError, leftOut, conflicts } = synced;
    const skipped = leftOut.length > 0 ? { skippedFiles: leftOut.length } : undefined;
    const truncation = synced.truncation ?? skipped;
    return {
      syncing: pass !== undefined,
      ...(lastError !== undefined && { lastError }),
      ...(truncation && { truncation }),
      ...(conflicts.length > 0 && { conflicts: [...conflicts] }),
    };
  }

  /** A folder is kept in step from the moment in which it is there. */
  begin({ record: { id } }: LiveMount): void {
    const { mounts } = this.#options.context;
    // It tells itself how it went.
    if (this.#synced.get(id)?.mount !== mounts.get(id)) this.run(id).catch(() => {});
  }

  /** Nobody tells when a disk is mounted in a folder. */
  lookForDisks(): void {
    for (const [id, { mount, missingDisks }] of this.#synced) {
      const { root } = mount.record;
      if (missingDisks.some((place) => isDisk(root, place))) this.run(id).catch(() => {});
    }
  }

  async run(workspaceId: string, force = true): Promise<void> {
    const mount = this.#options.context.mounts.get(workspaceId);
    if (!mount || mount.closed || !isShared(mount.record)) return;
    const synced = this.#open(mount);
    if (synced.pass) {
      synced.isQueued = true;
      await synced.pass;
      return;
    }
    synced.pass = this.#pass(synced, force).finally(() => {
      synced.pass = undefined;
      if (!synced.isQueued || mount.closed) return;
      synced.isQueued = false;
      // It tells itself how it went.
      this.run(workspaceId, false).catch(() => {});
    });
    await synced.pass;
  }

  async #pass(synced: SyncedMount, force: boolean): Promise<void> {
    const { mount, engine, generation } = synced;
    const { context } = this.#options;
    const workspaceId = mount.record.id;
    synced.stopRetry();
    this.#expectInPlace(mount);
    try {
      const isUnchanged = !force && generation === synced.seen;
      const order = {
        ...this.#orderFor(mount.record),
        isUnchanged,
        hasConflicts: synced.conflicts.length > 0,
        branch: mount.record.branch,
      };
      const result = await engine.order("pass", order);
      if (mount.closed) return;
      this.#keep(synced, result);
      const isNews = synced.lastError !== undefined || result.uploaded !== undefined;
      synced.seen = generation;
      synced.failures = 0;
      synced.lastError = undefined;
      synced.conflicts = [];
      if (isNews) context.tell({ workspaceId, synced: true });
    } catch (error) {
      if (!mount.closed) this.#expectInPlace(mount);
      if (error instanceof ConflictsFound && error.conflicts.length > 0) {
        synced.conflicts = error.conflicts;
        if (!mount.closed) this.#showConflicts(synced);
      }
      const code = codeOf(error);
      const isNew = code !== synced.lastError;
      synced.lastError = code;
      if (isNew && !mount.closed) context.tell({ workspaceId, error: code });
      if (passing.test(code)) this.#retryLater(synced);
      throw error;
    }
  }

  #expectInPlace({ record }: LiveMount): void {
    if (isInPlace(record)) return;
    inBackground(this.#options.mounts.look());
    throw new BridgeError("mount_disconnected");
  }

  /** Nothing else may change for hours, and what the user has written would stay here. */
  #retryLater(synced: SyncedMount): void {
    const { id } = synced.mount.record;
    if (synced.mount.closed || this.#synced.get(id) !== synced) return;
    const pause = Math.min(retryMs * 2 ** synced.failures, longestRetryMs);
    synced.failures += 1;
    synced.stopRetry = this.#options.clock.after(pause, () => {
      this.run(id, false).catch(() => {});
    });
  }

  #keep(synced: SyncedMount, result: PassResult): void {
    const { base, gitState, leftOut = synced.leftOut, truncation } = result;
    const { context, connection } = this.#options;
    const { record } = synced.mount;
    const hasGitChanged = updateGitMetadata(record, gitState);
    if (record.base !== base || hasGitChanged) {
      record.base = base;
      context.saveMount(record.id);
    }
    if (hasGitChanged) connection.ensure(synced.mount).catch(() => {});
    this.#reportTruncation(synced, truncation);
    const { hasUnusedRules = synced.hasUnusedRules, missingDisks = synced.missingDisks } = result;
    synced.missingDisks = missingDisks;
    if (hasUnusedRules && !synced.hasUnusedRules) {
      const warning = { code: "sync_rules_not_used", cwd: record.root };
      context.tell({ workspaceId: record.id, warning });
    }
    synced.hasUnusedRules = hasUnusedRules;
    const isNew = leftOut.join("\n") !== synced.leftOut.join("\n");
    synced.leftOut = leftOut;
    if (!isNew || leftOut.length === 0) return;
    const warning = { code: "sync_files_left_out", cwd: record.root, skippedFiles: leftOut.length };
    context.tell({ workspaceId: record.id, warning });
  }

  /** Told once, and again when it is another one. */
  #reportTruncation(synced: SyncedMount, truncation: Truncation | undefined): void {
    const isNew = JSON.stringify(truncation) !== JSON.stringify(synced.truncation);
    synced.truncation = truncation;
    if (!isNew || !truncation) return;
    const { id, root } = synced.mount.record;
    const { skippedUntrackedFiles, skippedUntrackedBytes, limitReached } = truncation;
    const warning = {
      code: "sync_truncated",
      cwd: root,
      skippedFiles: skippedUntrackedFiles,
      skippedBytes: skippedUntrackedBytes,
      limitReached,
    };
    this.#options.context.tell({ workspaceId: id, warning });
  }

  #showConflicts({ mount: { record }, conflicts }: SyncedMount): void {
    const { id: workspaceId, chatId, projectId } = record;
    this.#options.context.tellConflicts({
      workspaceId,
      ...(chatId && { chatId }),
      ...(projectId && { projectId }),
      files: [...conflicts],
    });
  }

  /** Settles what the user was shown, as they have chosen. */
  async review(
    workspaceId: string,
    shown: readonly SyncConflict[],
    choice: "local" | "cloud",
  ): Promise<void> {
    const mount = this.#options.context.mounts.get(workspaceId);
    if (!mount || mount.closed || shown.length === 0) throw new BridgeError("scope");
    const synced = this.#open(mount);
    await synced.pass?.catch((error: unknown) => {
      if (codeOf(error) !== "sync_conflict") throw error;
    });
    const known = new Set(synced.conflicts.map((conflict) => JSON.stringify(conflict)));
    if (!shown.every((conflict) => known.has(JSON.stringify(conflict)))) {
      throw new BridgeError("conflict");
    }
    const order = { ...this.#orderFor(mount.record), files: [...shown], choice };
    await synced.engine.order("resolve", order);
    const settled = new Set(shown.map(({ path }) => path));
    synced.conflicts = synced.conflicts.filter(({ path }) => !settled.has(path));
    // One that runs already doesn't know of the choice.
    while (synced.pass) await synced.pass.catch(() => {});
    await this.run(workspaceId);
  }

  /** Runs until nothing has changed meanwhile. */
  async settle(mount: LiveMount): Promise<void> {
    const synced = this.#open(mount);
    for (let pass = 1; pass <= mostPasses; pass += 1) {
      await this.run(mount.record.id);
      await synced.pass;
      if (synced.generation === synced.seen && !synced.pass && !synced.isQueued) return;
    }
    throw new BridgeError("workspace_changed_during_sync");
  }

  /** Brings the newest revision here. Another workspace's files never come into a folder. */
  async pull(
    workspaceId: string,
    source: string,
  ): Promise<{ synced: number; branch: string | null }> {
    const mount = this.#options.context.mounts.get(workspaceId);
    if (!mount || mount.closed || !isShared(mount.record)) throw new BridgeError("scope");
    if (source !== workspaceId) throw new BridgeError("unrelated_folder_requires_new_clone");
    await this.run(workspaceId);
    const { entries } = await this.#open(mount).engine.order("pass", {
      ...this.#orderFor(mount.record),
      isUnchanged: true,
      hasConflicts: false,
      branch: mount.record.branch,
    });
    return { synced: entries, branch: mount.record.branch ?? null };
  }

  /** Nobody reaches the folder any more. */
  async release(workspaceId: string): Promise<void> {
    await this.rest(workspaceId);
    rmSync(syncFolder(this.#options.context, workspaceId), { recursive: true, force: true });
  }

  async close(): Promise<void> {
    await Promise.all([...this.#synced.keys()].map((id) => this.rest(id)));
    rmSync(this.#staging, { recursive: true, force: true });
  }

  #open(mount: LiveMount): SyncedMount {
    const { id } = mount.record;
    const known = this.#synced.get(id);
    if (known?.mount === mount) return known;
    if (known) void this.rest(id);
    const synced: SyncedMount = {
      mount,
      engine: new SyncEngine(this.#calls),
      pass: undefined,
      isQueued: false,
      generation: 0,
      seen: -1,
      leftOut: [],
      missingDisks: [],
      hasUnusedRules: false,
      conflicts: [],
      failures: 0,
      stopRetry: () => {},
      stopWatching: () => {},
    };
    this.#synced.set(id, synced);
    const events = {
      changed: () => {
        synced.generation += 1;
      },
      compare: (force: boolean) => void this.run(id, force).catch(() => {}),
    };
    synced.stopWatching = watchMount(mount, events, this.#options.clock);
    return synced;
  }

  /** Whatever isn't there any more is let be until it is there again. */
  async restClosed(): Promise<void> {
    const closed = [...this.#synced].filter(([, { mount }]) => mount.closed);
    await Promise.all(closed.map(([id]) => this.rest(id)));
  }

  /** Ends what runs for the folder, and keeps what is known of it. */
  async rest(workspaceId: string): Promise<void> {
    const synced = this.#synced.get(workspaceId);
    this.#synced.delete(workspaceId);
    synced?.stopWatching();
    synced?.stopRetry();
    await synced?.engine.close();
  }

  /** Does `work` with a private folder that is gone afterwards. */
  async withStaging<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
    const folder = join(this.#staging, randomUUID());
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    try {
      return await work(folder);
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }

  /** Orders something that no open folder here is for. */
  async orderOnce<Name extends keyof SyncOrders>(
    name: Name,
    order: Parameters<SyncOrders[Name]>[0],
  ): Promise<ReturnType<SyncOrders[Name]>> {
    const engine = new SyncEngine(this.#calls);
    const { stopped } = this.#options.context;
    const close = () => void engine.close();
    stopped.addEventListener("abort", close);
    try {
      return await engine.order(name, order);
    } finally {
      stopped.removeEventListener("abort", close);
      await engine.close();
    }
  }

  #orderFor({ id, root, identity, policy, base }: MountRecord): FolderOrder {
    return { mount: { root, identity, policy }, ...this.placesFor(id, base) };
  }

  /** Where the sync keeps what it needs for a workspace. */
  placesFor(id: string, base: string | null = null): Omit<FolderOrder, "mount"> {
    const { context } = this.#options;
    mkdirSync(this.#staging, { recursive: true, mode: 0o700 });
    return {
      workspaceId: id,
      base,
      stateFolder: syncFolder(context, id),
      staging: this.#staging,
      backups: backupFolder(context, id),
    };
  }
}

/** Whether a place lies on another disk than the folder. */
function isDisk(root: string, place: string): boolean {
  const [outer, inner] = [root, join(root, place)].map((path) =>
    statSync(path, { throwIfNoEntry: false }),
  );
  return outer !== undefined && inner !== undefined && outer.dev !== inner.dev;
}

const codeOf = (error: unknown): string =>
  error instanceof BridgeError && /^[a-z_0-9]{1,65}$/.test(error.code)
    ? error.code
    : "workspace_sync_failed";
