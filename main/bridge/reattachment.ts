import { existsSync } from "node:fs";
import type { LocalCopy, SyncPolicy } from "@zundra/protocol/records/device-bridge";
import type { BridgeConnection } from "./connection.ts";
import type { BridgeContext, LiveMount, MountRecord } from "./context.ts";
import { authorizeMount } from "./mount-admission.ts";
import type { Mounts } from "./mounts.ts";
import { type DeviceIdentity, provisionMount } from "./provisioning.ts";
import type { MountRegistry } from "./registry.ts";

/** A folder that the service has heard of from this machine, under an earlier device id. */
export interface ReclaimCandidate {
  workspaceId: string;
  cwd: string;
  projectId?: string | null | undefined;
  syncPolicy?: SyncPolicy | null | undefined;
}

export interface ReattachmentOptions {
  context: BridgeContext;
  registry: MountRegistry;
  mounts: Mounts;
  connection: BridgeConnection;
  device: () => Promise<DeviceIdentity>;
}

const reclaimable = /^ws_[a-z0-9-]{8,100}$/i;

/** Joins workspaces whose files lie on this computer with their folders again. */
export class Reattachment {
  readonly #options: ReattachmentOptions;

  constructor(options: ReattachmentOptions) {
    this.#options = options;
  }

  /**
   * Takes back what this machine had before. What can't be had again stays as it is. Which folders those were, only the
   * service knows, so `agrees` asks the user whether it may reach what they haven't picked themselves.
   */
  async reclaimSameMachine(
    candidates: readonly ReclaimCandidate[],
    agrees: () => Promise<boolean>,
  ): Promise<string[]> {
    const { connection, device, context } = this.#options;
    if (!(await device()).machineKey) return [];
    if (!candidates.some(({ cwd }) => existsSync(cwd.trim())) || !(await agrees())) return [];
    const reclaimed: LiveMount[] = [];
    const seen = new Set<string>();
    for (const { workspaceId, cwd, projectId, syncPolicy } of candidates) {
      const id = workspaceId.trim();
      if (!reclaimable.test(id) || seen.has(id) || !existsSync(cwd.trim())) continue;
      seen.add(id);
      const policy = syncPolicy === "bridge-only" ? "bridge-only" : "local";
      try {
        reclaimed.push(await this.#attach(id, cwd.trim(), policy, projectId));
      } catch {
        // The folder may not be mounted, or the service knows better whose it is.
      }
    }
    for (const mount of reclaimed) connection.ensureSoon(mount);
    if (reclaimed.length > 0) context.tell({ synced: true });
    return reclaimed.map(({ record }) => record.id);
  }

  /** The user says where a workspace's files lie now. */
  async reconnectFolder(
    workspaceId: string,
    folder: string,
    projectId?: string | null,
  ): Promise<LocalCopy> {
    const { registry, connection, device } = this.#options;
    if (!reclaimable.test(workspaceId)) throw new Error("Invalid workspace identifier");
    if (!(await device()).machineKey) throw new Error("Machine identity unavailable");
    const known = registry.mounts.find(({ id }) => id === workspaceId);
    const policy = known?.policy === "bridge-only" ? "bridge-only" : "local";
    const mount = await this.#attach(workspaceId, folder, policy, projectId);
    await connection.ensure(mount);
    return { workspaceId, path: mount.record.root };
  }

  async #attach(
    id: string,
    folder: string,
    policy: SyncPolicy,
    projectId: string | null | undefined,
  ): Promise<LiveMount> {
    const { context, registry, mounts, device } = this.#options;
    const grant = authorizeMount(folder);
    const known = registry.mounts.find((record) => record.id === id);
    const record: MountRecord = {
      base: null,
      ...known,
      ...grant,
      id,
      policy,
      ...(projectId && { projectId }),
    };
    await provisionMount(context.api, await device(), record, true);
    return mounts.replace(record);
  }
}
