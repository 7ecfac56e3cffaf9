import type { BridgeMount } from "@zundra/protocol/bridge";
import type { GitState } from "@zundra/protocol/manifest";
import type { BridgeContext, MountRecord } from "./context.ts";
import { BridgeError } from "./context.ts";
import type { LocalDeviceInfo } from "./device-info.ts";

/** Who this device is for the service. */
export interface DeviceIdentity {
  deviceId: string;
  /** SPKI in base64. */
  publicKey: string;
  /** Missing where the system has nothing that tells it from others. */
  machineKey?: string | undefined;
  info: LocalDeviceInfo;
}

/** The service knows two kinds of computers; whatever isn't Windows is the other one. */
export const servicePlatform = (): "windows" | "macos" =>
  process.platform === "win32" ? "windows" : "macos";

/** Where requests to the whole device go. */
export const channelOf = (deviceId: string): string => `ws_device_${deviceId}`;

const aboutDevice = ({ deviceId, machineKey, publicKey, info }: DeviceIdentity) => ({
  deviceId,
  ...(machineKey && { machineKey }),
  clientKind: "desktop",
  publicKey,
  deviceName: info.deviceName,
  platform: servicePlatform(),
});

/** Where a workspace's files lie on this device. */
export const describeMount = (record: MountRecord): BridgeMount => ({
  workspaceId: record.id,
  syncPolicy: record.policy,
  cwd: record.root,
  ...folderFields(record),
});

/** As far as they are known. */
function folderFields(record: MountRecord) {
  const { projectId, repoFingerprint, remoteUrl, branch, headCommit, dirtyCount } = record;
  return {
    ...(projectId && { projectId }),
    ...(repoFingerprint && { repoFingerprint }),
    ...(remoteUrl && { remoteUrl }),
    ...(branch !== undefined && { branch }),
    ...(headCommit !== undefined && { headCommit }),
    ...(dirtyCount !== undefined && { dirtyCount }),
  };
}

/** Tells the service that a workspace's files lie here. `reclaim`: they did so under this machine's former name. */
export async function provisionMount(
  api: BridgeContext["api"],
  device: DeviceIdentity,
  record: MountRecord,
  reclaim = false,
): Promise<void> {
  const body = {
    id: record.id,
    ...aboutDevice(device),
    ...(reclaim && { reclaim }),
    syncPolicy: record.policy,
    cwd: record.root,
    ...folderFields(record),
  };
  try {
    await api("/v1/workspaces", "POST", body);
  } catch (error) {
    const isAtHome = record.policy === "local" || record.policy === "bridge-only";
    const hasMoved = error instanceof BridgeError && error.code === "mount_identity_changed";
    if (!hasMoved || reclaim || !device.machineKey || !isAtHome) throw error;
    await api("/v1/workspaces", "POST", { ...body, reclaim: true });
  }
}

/** Tells the service of the device's own channel, which has no folder. */
export async function provisionChannel(
  api: BridgeContext["api"],
  device: DeviceIdentity,
): Promise<void> {
  const id = channelOf(device.deviceId);
  await api("/v1/workspaces", "POST", { id, ...aboutDevice(device), syncPolicy: "sparse" });
}

/** What the service is told of the folder's repository. Gives whether any of it is different. */
export function updateGitMetadata(record: MountRecord, state: GitState | undefined): boolean {
  if (!state) return false;
  const { repoFingerprint, remoteUrl, branch, headCommit, dirtyCount } = state;
  const now = {
    repoFingerprint: repoFingerprint ?? record.repoFingerprint,
    remoteUrl: remoteUrl ?? record.remoteUrl,
    branch,
    headCommit,
    dirtyCount,
  };
  const names = Object.keys(now) as (keyof typeof now)[];
  const isSame = names.every((name) => record[name] === now[name]);
  for (const name of names) if (now[name] === undefined) delete record[name];
  Object.assign(record, JSON.parse(JSON.stringify(now)));
  return !isSame;
}
