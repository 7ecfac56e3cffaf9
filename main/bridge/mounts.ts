import { existsSync, lstatSync, realpathSync } from "node:fs";
import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { Mount } from "@zundra/protocol/records/device-bridge";
import { inBackground } from "../in-background.ts";
import { oneByOne } from "../one-by-one.ts";
import { BridgeError, type LiveMount, type MountRecord } from "./context.ts";
import { authorizeMount, fileIdentity, findMovedMountRoot } from "./mount-admission.ts";
import type { MountRegistry } from "./registry.ts";
import { clearLeftovers } from "./rollback.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";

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
  /** Ends what chats may read because of the folder. */
  released: (workspaceId: string) => Promise<void>;
}

/** The folders that the user has mounted: how they come, are found again, and go. */
export class Mounts {
  readonly #options: MountsOptions;
  readonly #open: Map<string, LiveMount>;
  readonly #inOrder = oneByOne();
  #tidying: BridgeFiles | undefined;

  constructor(options: MountsOptions) {
    this.#options = options;
    this.#open = options.open;
  }

  /** Of all folders, also of those whose disk is missing today. */
  get records(): MountRecord[] {
    return this.#options.registry.mounts;
  }

  /** Takes a folder that the user has picked. Its files stay on this computer. */
  mount(folder: string): Mount {
    const grant = authorizeMount(folder);
    let record = this.records.find(({ identity }) => identity === grant.identity);
    if (!record) {
      record = { ...grant, policy: "local", id: `ws_${randomUUID()}`, base: null };
      this.records.push(record);
    } else if (record.root !== grant.root) {
      record.root = grant.root;
    }
    if (grant.cloudAllowed === false && record.cloudAllowed !== false) {
      if (record.policy === "cloud") throw new BridgeError("protected_directory");
      record.cloudAllowed = false;
    }
    this.#options.registry.save();
    this.#options.connectSoon(this.open(record));
    return this.#tell(record);
  }

  /** The mounted folder at `folder`, also after it was renamed or moved. Fails for any other. */
  async resolve(folder: string): Promise<Mount> {
    const { root, identity } = authorizeMount(realpathSync(folder));
    const record = this.records.find((mount) => mount.identity === identity);
    if (!record) throw new Error("Choose this folder on the desktop first");
    if (record.root !== root) {
      record.root = root;
      this.#options.registry.save();
    }
    await this.#options.connect(this.open(record));
    return this.#tell(record);
  }

  /** Opens those that are still there. The others keep their records: their disk may only be missing today. */
  restore(): void {
    let hasMoved = false;
    for (const record of this.records) {
      try {
        const moved = existsSync(record.root)
          ? undefined
          : findMovedMountRoot(record.root, record.identity);
        const { identity } = authorizeMount(moved ?? record.root);
        if (identity !== record.identity) continue;
        if (moved !== undefined) {
          record.root = moved;
          hasMoved = true;
        }
        this.open(record);
      } catch {
        // It is missing, or may not be mounted any more.
      }
    }
    if (hasMoved) this.#options.registry.save();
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

  #addChat(record: MountRecord, chatId: string): void {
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

export const hasChat = ({ chatId, chatIds = [] }: MountRecord, wanted: string): boolean =>
  chatId === wanted || chatIds.includes(wanted);

async function close(mount: LiveMount): Promise<void> {
  mount.closed = true;
  await Promise.allSettled([mount.io.close(), mount.scan.close()]);
}

function isInPlace({ root, identity }: MountRecord): boolean {
  try {
    return realpathSync(root) === root && fileIdentity(lstatSync(root)) === identity;
  } catch {
    return false;
  }
}
