import { createPublicKey } from "node:crypto";
import { syncPolicySchema, type SyncPolicy } from "@zundra/protocol/records/device-bridge";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";

const text = z.optional(z.string());
const state = {
  branch: z.optional(z.nullable(z.string())),
  headCommit: z.optional(z.nullable(z.string())),
  dirtyCount: z.optional(z.nullable(z.int())),
};
export const folderFields = { projectId: text, repoFingerprint: text, remoteUrl: text, ...state };
export const machineKey = z.optional(z.string().check(z.regex(/^[0-9a-f]{32}$/)));
export const workspaceId = z.string().check(z.regex(/^ws_[\w-]{1,180}$/));
export const platform = z.enum(["windows", "macos"]);
export const deviceName = z.string().check(z.minLength(1), z.maxLength(100));

/** Whether it is the public half of an Ed25519 key, as SPKI in base64. */
function isPublicKey(text: string): boolean {
  try {
    const key = Buffer.from(text, "base64");
    return createPublicKey({ key, format: "der", type: "spki" }).asymmetricKeyType === "ed25519";
  } catch {
    return false;
  }
}

const provision = z.strictObject({
  id: workspaceId,
  deviceId: z.uuid(),
  machineKey,
  clientKind: z.literal("desktop"),
  reclaim: z.optional(z.literal(true)),
  syncPolicy: syncPolicySchema,
  publicKey: z.string().check(z.refine(isPublicKey, "Expected an Ed25519 key")),
  deviceName,
  platform,
  cwd: text,
  ...folderFields,
});
export type Provision = z.infer<typeof provision>;

const syncMode = z.union([
  z.strictObject({ storageMode: z.literal("cloud"), phase: z.literal("prepare") }),
  z.strictObject({ storageMode: z.literal("cloud"), revision: recordIdSchema }),
  z.strictObject({ storageMode: z.literal("local"), deviceId: z.optional(z.uuid()) }),
]);

export interface Workspace {
  id: string;
  /** Where its files are at home; on its way to the cloud while it is being prepared. */
  mode: SyncPolicy | "preparing";
  /** The devices that have it, by their ids. */
  mounts: Map<string, Provision>;
  isDeleted: boolean;
}

/** An account's workspaces, and where they lie. */
export class Workspaces {
  readonly #workspaces = new Map<string, Workspace>();
  /** With which each device signs. */
  readonly publicKeys = new Map<string, string>();
  /** The devices that have used each token. */
  readonly #users = new Map<string, Set<string>>();
  readonly #uid: string;
  readonly #owners: Map<string, string>;
  readonly #changed: () => void;

  /** `owners` says whose a workspace is, over all accounts. */
  constructor(uid: string, owners: Map<string, string>, changed: () => void) {
    this.#uid = uid;
    this.#owners = owners;
    this.#changed = changed;
  }

  get all(): Workspace[] {
    return [...this.#workspaces.values()];
  }

  get(id: string): Workspace {
    const workspace = this.#workspaces.get(id);
    if (!workspace) throw new Refusal(404, "workspace_not_found");
    if (workspace.isDeleted) throw new Refusal(410, "workspace_deleted");
    return workspace;
  }

  /** Nothing where several have the same token, as in tests that sign nobody in. */
  deviceWith(token: string): string | undefined {
    const [device, ...others] = this.#users.get(token) ?? [];
    return others.length === 0 ? device : undefined;
  }

  /** A device says that it has a workspace. */
  provision(given: Provision, token: string): object {
    const { id, deviceId, syncPolicy, publicKey, cwd, machineKey, reclaim } = given;
    this.#users.set(token, new Set(this.#users.get(token)).add(deviceId));
    const isChannel = id === `ws_device_${deviceId}`;
    const isFitting = isChannel
      ? syncPolicy === "sparse" && cwd === undefined
      : cwd !== undefined && /^ws_[0-9a-f-]{36}$/.test(id);
    if (!isFitting) throw new WrongRequest("a folder has a place, and a device's channel has none");
    const owner = this.#owners.get(id) ?? this.#uid;
    if (owner !== this.#uid) throw new Refusal(404, "workspace_not_found");
    this.#owners.set(id, owner);
    const known = this.#workspaces.get(id);
    if (known?.isDeleted) throw new Refusal(410, "workspace_deleted");
    const holder = known && isAtHome(known) ? [...known.mounts.values()][0] : undefined;
    if (known && holder && holder.deviceId !== deviceId) {
      const isSameMachine = machineKey !== undefined && holder.machineKey === machineKey;
      if (!reclaim || !isSameMachine) throw new Refusal(409, "mount_identity_changed");
      known.mounts.delete(holder.deviceId);
    }
    this.publicKeys.set(deviceId, publicKey);
    const workspace = known ?? { id, mode: syncPolicy, mounts: new Map(), isDeleted: false };
    // What has gone to the cloud comes back by a step of its own.
    const isShared = workspace.mode === "preparing" || workspace.mode === "cloud";
    if (!isShared) workspace.mode = syncPolicy;
    workspace.mounts.set(deviceId, given);
    this.#workspaces.set(id, workspace);
    this.#changed();
    return {};
  }

  /** That of a project which no device has brought. */
  addInCloud(id: string): void {
    if (this.#workspaces.has(id)) return;
    this.#owners.set(id, this.#uid);
    this.#workspaces.set(id, { id, mode: "cloud", mounts: new Map(), isDeleted: false });
  }

  isInCloud(id: string): boolean {
    return this.#workspaces.get(id)?.mode === "cloud";
  }

  /** Fails for files that stay on their device. */
  expectShared(id: string): Workspace {
    const workspace = this.get(id);
    if (isAtHome(workspace)) throw new WrongRequest("these files stay on their device");
    return workspace;
  }

  /** Moves a workspace's home to the cloud or back, one step after the other. */
  changeMode(id: string, change: z.infer<typeof syncMode>, head: string | null): object {
    const workspace = this.get(id);
    if (change.storageMode === "local") {
      workspace.mode = "local";
      const { deviceId } = change;
      for (const other of workspace.mounts.keys()) {
        if (deviceId && other !== deviceId) workspace.mounts.delete(other);
      }
    } else if ("phase" in change) {
      workspace.mode = "preparing";
    } else {
      if (workspace.mode !== "preparing") throw new WrongRequest("nobody has prepared this");
      if (change.revision !== head) throw new Refusal(409, "revision_conflict");
      workspace.mode = "cloud";
    }
    this.#changed();
    return {};
  }

  /** The user deletes it, on whichever device. */
  delete(id: string): void {
    this.get(id).isDeleted = true;
    this.#changed();
  }
}

const isAtHome = ({ mode }: Workspace) => mode === "local" || mode === "bridge-only";

export const provisioningRoutes = [
  route("POST /v1/workspaces", { body: provision }, ({ account, body, token }) =>
    account.workspaces.provision(body, token),
  ),
  route("POST /v1/workspaces/:workspace/sync-mode", { body: syncMode }, ({ account, ids, body }) =>
    account.workspaces.changeMode(ids.workspace, body, account.manifests.headOf(ids.workspace)),
  ),
];
