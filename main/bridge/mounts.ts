import { existsSync, readdirSync, realpathSync } from "node:fs";
import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { Mount } from "@zundra/protocol/records/device-bridge";
import { inBackground } from "../in-background.ts";
import { oneByOne } from "../one-by-one.ts";
import {
  BridgeError,
  isShared,
  type LiveMount,
  type MountGrant,
  type MountRecord,
} from "./context.ts";
import { authorizeMount, findMovedMountRoot, isInPlace, isSameFolder } from "./mount-admission.ts";
import type { MountRegistry } from "./registry.ts";
import { clearLeftovers } from "./rollback.ts";
import { findKnownFiles, type KnownFiles, syncFolder } from "./sync/known-files.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";
import { lastingIdentity } from "./worker/entry-status.ts";

/** Of those that have ever asked for a folder, so many are kept. */
const mostChats = 10_000;

export interface MountsOptions {
  registry: MountRegistry;
  /** The same map that the other families see. */
  open: Map<string, LiveMount>;
  /** Resolves once the service knows the new folder. */
  connect: (newMount: LiveMount) => Promise<void>;
  /** The same in the background, for as long as it takes. */
  connectSoon: (newMount: LiveMount) => void;
  /** Another folder stands where a shared one was: it isn't synced. */
  replaced: (workspaceId: string) => void;
  /** Some folders aren't where they were, and their mounts are closed. */
  left: () => Promise<void>;
  /** Ends what chats may read because of the folder. */
  released: (workspaceId: string) => Promise<void>;
}

/** The folders that the user has mounted: how they come, are found again, and go. */
export class Mounts {
  readonly #options: MountsOptions;
  readonly #open: Map<string, LiveMount>;
  readonly #inOrder = oneByOne();
  #tidying: BridgeFiles | undefined;
  /** Those of which the user has heard that they rest. */
  readonly #replaced = new Set<string>();

  constructor(options: MountsOptions) {
    this.#options = options;
    this.#open = options.open;
  }

  /** Of all folders, also of those whose disk is missing today. */
  get records(): MountRecord[] {
    return this.#options.registry.mounts;
  }

  /** Takes a folder that the user has picked. The files of a new one stay on this computer. */
  mount(folder: string): Mount {
    const grant = authorizeMount(folder);
    const record = this.#recordOf(grant) ?? this.#takeUpAgain(grant) ?? this.#begin(grant);
    if (grant.cloudAllowed === false && record.cloudAllowed !== false) {
      if (record.policy === "cloud") throw new BridgeError("protected_directory");
      record.cloudAllowed = false;
    }
    this.#options.registry.save();
    this.#options.connectSoon(this.#openAt(record, grant));
    return this.#tell(record);
  }

  #begin(grant: MountGrant): MountRecord {
    const record = { ...grant, policy: "local", id: `ws_${randomUUID()}`, base: null } as const;
    this.records.push(record);
    return record;
  }

  /** The mounted folder at `folder`, also after it was renamed or moved. Fails for any other. */
  async resolve(folder: string): Promise<Mount> {
    const grant = authorizeMount(realpathSync(folder));
    const record = this.#recordOf(grant);
    if (!record) throw new Error("Choose this folder on the desktop first");
    await this.#options.connect(this.#openAt(record, grant));
    return this.#tell(record);
  }

  #recordOf(grant: MountGrant): MountRecord | undefined {
    return this.records.find((record) => this.#isOf(record, grant));
  }

  /** Whether the folder is the one that the record speaks of. */
  #isOf(record: MountRecord, { root, identity }: MountGrant): boolean {
    const { isSure } = lastingIdentity(identity);
    const isOpen = this.#open.has(record.id) && record.identity === identity;
    if (isOpen && (isSure || record.root === root)) return true;
    if (!isSameFolder(record.identity, identity)) return false;
    if (isSure && record.root === root) return true;
    const known = this.#findKnownFiles(record, root);
    return known === "half" || (known === "new" && isSure);
  }

  /** Of a folder that was deleted, the one that has taken its place. Files in the cloud come only to such as they know. */
  #takeUpAgain({ root }: MountGrant): MountRecord | undefined {
    const record = this.records.find((one) => one.root === root);
    if (!record || !isShared(record)) return record;
    const known = this.#findKnownFiles(record, root);
    const isRelated = known === "half" || (known === "none" && isEmpty(root));
    return isRelated ? record : undefined;
  }

  #findKnownFiles({ id }: MountRecord, root: string): KnownFiles {
    return findKnownFiles(syncFolder(this.#options.registry, id), root);
  }

  /** Opens those that are there. The others keep their records: their disk may only be missing today. */
  restore(): LiveMount[] {
    const missing = this.records.filter(({ id }) => !this.#open.has(id));
    return missing.flatMap((record) => {
      try {
        const { root, identity } = record;
        const grant = authorizeMount(
          existsSync(root) ? root : (findMovedMountRoot(root, identity) ?? root),
        );
        return this.#isOf(record, grant) ? [this.#openAt(record, grant)] : [];
      } catch {
        // It is missing, or may not be mounted any more.
        return [];
      }
    });
  }

  /** Disks come and go, and folders are renamed, while the program runs. */
  async look(): Promise<void> {
    const gone = [...this.#open.values()].filter(({ record }) => !isInPlace(record));
    for (const { record } of gone) this.#open.delete(record.id);
    for (const mount of this.restore()) this.#options.connectSoon(mount);
    this.#tellReplaced();
    if (gone.length === 0) return;
    await Promise.all(gone.map(close));
    await this.#options.left();
  }

  /**
   * Where another folder stands in the place of a shared one, only the user knows whether it is meant to be the same. An
   * empty one may only wait for its disk.
   */
  #tellReplaced(): void {
    // Whoever has picked the other folder knows that it is one.
    const picked = new Set(Array.from(this.#open.values(), ({ record }) => record.root));
    for (const record of this.records) {
      const isMissing = !this.#open.has(record.id) && !picked.has(record.root);
      const isReplaced = isShared(record) && isMissing && !isEmpty(record.root);
      if (isReplaced && !this.#replaced.has(record.id)) this.#options.replaced(record.id);
      if (isReplaced) this.#replaced.add(record.id);
      else this.#replaced.delete(record.id);
    }
  }

  /** Opens the folder where it is now, under the number that its disk has today. */
  #openAt(record: MountRecord, { root, identity }: MountGrant): LiveMount {
    if (record.root === root && record.identity === identity) return this.open(record);
    Object.assign(record, { root, identity });
    return this.replace(record);
  }

  open(record: MountRecord): LiveMount {
    const known = this.#open.get(record.id);
    if (known) return known;
    const mount = {
      record,
      io: new BridgeFiles(record),
      scan: new BridgeFiles(record),
      closed: false,
    };
    this.#open.set(record.id, mount);
    void this.#inOrder(() => this.#tidy(mount));
    return mount;
  }

  /** Many folders are opened at once, and each needs a process for it. */
  async #tidy({ record, closed }: LiveMount): Promise<void> {
    if (closed) return;
    const scan = new BridgeFiles(record);
    this.#tidying = scan;
    // Whatever keeps it from that, the next opening looks again.
    await clearLeftovers(this.#options.registry, { record, scan }).catch(() => {});
    await scan.close();
  }

  /** The workspace's files lie where `record` says from now on. */
  replace(record: MountRecord): LiveMount {
    const index = this.records.findIndex(({ id }) => id === record.id);
    if (index < 0) this.records.push(record);
    else this.records[index] = record;
    this.#options.registry.save();
    const earlier = this.#open.get(record.id);
    this.#open.delete(record.id);
    if (earlier) inBackground(close(earlier));
    return this.open(record);
  }

  /** The chat works in the folder from now on. */
  bind(workspaceId: string, chatId: string, projectId?: string | null): void {
    const record = this.records.find(({ id }) => id === workspaceId);
    if (!record) throw new Error("Unknown workspace mount");
    this.#addChat(record, chatId);
    record.chatId = chatId;
    if (projectId) record.projectId = projectId;
    this.#options.registry.save();
  }

  /** A chat asks for the folder: it is one of those that work there. */
  admit({ record }: LiveMount, chatId: string): void {
    if (record.chatIds?.includes(chatId)) return;
    this.#addChat(record, chatId);
    record.chatId ??= chatId;
    this.#options.registry.save();
  }

  /** A chat works in one folder. It may have gone to another copy of its project. */
  #addChat(record: MountRecord, chatId: string): void {
    for (const other of this.records.filter((one) => one !== record && hasChat(one, chatId))) {
      other.chatIds = (other.chatIds ?? []).filter((id) => id !== chatId);
      if (other.chatId === chatId) delete other.chatId;
    }
    const earlier = [...(record.chatIds ?? []), ...(record.chatId ? [record.chatId] : [])];
    record.chatIds = [...new Set([...earlier, chatId])].slice(-mostChats);
  }

  /** Nobody reaches the folder through the service any more. */
  async release(workspaceId: string): Promise<void> {
    const mount = this.#open.get(workspaceId);
    const index = this.records.findIndex(({ id }) => id === workspaceId);
    if (index >= 0) {
      this.records.splice(index, 1);
      this.#options.registry.save();
    }
    if (mount) {
      this.#open.delete(workspaceId);
      await close(mount);
    }
    await this.#options.released(workspaceId);
  }

  /** Of the open folders, those that are still where and what they were. */
  get authorizedRoots(): string[] {
    return this.#authorized.map(({ record }) => record.root);
  }

  /** Where the chat may work. */
  folderOf(chatId: string): string | undefined {
    return this.#authorized.find(({ record }) => hasChat(record, chatId))?.record.root;
  }

  get #authorized(): LiveMount[] {
    return [...this.#open.values()].filter(({ closed, record }) => !closed && isInPlace(record));
  }

  async close(): Promise<void> {
    const mounts = [...this.#open.values()];
    this.#open.clear();
    await Promise.all([this.#tidying?.close(), ...mounts.map(close)]);
  }

  #tell({ id, root, policy, repoFingerprint, remoteUrl }: MountRecord): Mount {
    return {
      workspaceId: id,
      path: root,
      name: basename(root),
      syncPolicy: policy,
      deviceId: this.#options.registry.deviceId,
      ...(repoFingerprint && { repoFingerprint }),
      ...(remoteUrl && { remoteUrl }),
    };
  }
}

/** Also of a folder that isn't there, or is closed to us. */
function isEmpty(root: string): boolean {
  try {
    return readdirSync(root).length === 0;
  } catch {
    return true;
  }
}

export const hasChat = ({ chatId, chatIds = [] }: MountRecord, wanted: string): boolean =>
  chatId === wanted || chatIds.includes(wanted);

async function close(mount: LiveMount): Promise<void> {
  mount.closed = true;
  await Promise.allSettled([mount.io.close(), mount.scan.close()]);
}
