import { join } from "node:path";
import type { FolderCheck, Mount } from "@zundra/protocol/records/device-bridge";
import type { BridgeConnection } from "../connection.ts";
import { type BridgeContext, BridgeError, type MountRecord } from "../context.ts";
import { excludeFiles } from "../excluded-files.ts";
import { authorizeMount } from "../mount-admission.ts";
import type { Mounts } from "../mounts.ts";
import type { CloudFolders } from "./cloud-folders.ts";

export interface CloudModeOptions {
  context: BridgeContext;
  mounts: Mounts;
  connection: BridgeConnection;
  folders: CloudFolders;
}

/** Lets the user say which of their folders, and which files of them, the cloud has too. */
export class CloudMode {
  readonly #options: CloudModeOptions;

  constructor(options: CloudModeOptions) {
    this.#options = options;
  }

  /** Stores a mounted folder in the cloud too, but for the files that are to stay here. */
  async enable(folder: string, excluded: readonly string[] = []): Promise<Mount> {
    const { context, connection, mounts, folders } = this.#options;
    const { identity, cloudAllowed } = authorizeMount(folder);
    const mount = [...context.mounts.values()].find(({ record }) => record.identity === identity);
    if (!mount || mount.closed) throw new BridgeError("scope");
    const { record } = mount;
    if (record.cloudAllowed === false || cloudAllowed === false) {
      throw new BridgeError("protected_directory");
    }
    const paths = excluded.map((path) => join(record.root, path));
    await excludeFiles(context, folders, record.id, paths);
    await connection.ensure(mount);
    await this.#setMode(record, { storageMode: "cloud", phase: "prepare" });
    const former = record.policy;
    record.policy = "cloud";
    context.saveMount(record.id);
    try {
      await folders.settle(mount);
      await this.#setMode(record, { storageMode: "cloud", revision: record.base });
    } catch (error) {
      record.policy = former;
      await folders.rest(record.id);
      context.saveMount(record.id);
      await this.#setMode(record, { storageMode: "local" }).catch(() => {});
      throw error;
    }
    await connection.tellMounts();
    return mounts.resolve(folder);
  }

  /** The folder stays as it is, and changes here alone from now on. */
  async disable(workspaceId: string): Promise<{ path: string; workspaceId: string }> {
    const { context, connection, folders } = this.#options;
    const mount = context.mounts.get(workspaceId);
    if (!mount || mount.closed || mount.record.policy !== "cloud") throw new BridgeError("scope");
    await folders.run(workspaceId);
    const { record } = mount;
    await this.#setMode(record, { storageMode: "local", deviceId: context.deviceId });
    record.policy = "local";
    await folders.rest(workspaceId);
    context.saveMount(workspaceId);
    await connection.ensure(mount);
    return { path: record.root, workspaceId };
  }

  /** Takes files out of the cloud; here they stay. */
  keepFilesLocal(workspaceId: string, files: readonly string[]): Promise<void> {
    const { context, folders } = this.#options;
    return excludeFiles(context, folders, workspaceId, files, { cloudRequired: true });
  }

  /** What is to be known before a folder goes to the cloud. */
  async preflight(folder: string): Promise<FolderCheck> {
    const check = await this.#options.folders.orderOnce("preflight", { folder });
    const mounts = [...this.#options.context.mounts.values()];
    const isKeptHere = mounts.some(
      ({ record }) => record.root === check.path && record.cloudAllowed === false,
    );
    return isKeptHere ? { ...check, cloudAllowed: false } : check;
  }

  async #setMode({ id }: MountRecord, mode: object): Promise<void> {
    await this.#options.context.api(`/v1/workspaces/${id}/sync-mode`, "POST", mode);
  }
}
