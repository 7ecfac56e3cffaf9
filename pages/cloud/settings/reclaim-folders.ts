import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { WorkspaceConfiguration } from "./workspace-configuration.ts";

interface ReclaimOptions {
  uid: string;
  localBridge: WorkspaceApi["localBridge"];
  status: BridgeStatus | undefined;
  /** What was offered before, whatever became of it. */
  offered: Set<string>;
}

type Replica = NonNullable<ProjectRecord["replicas"]>[number];

const isLocal = ({ syncPolicy = "local" }: Replica) =>
  syncPolicy === "local" || syncPolicy === "bridge-only";
const isWorkspace = ({ workspaceId }: Replica) => /^ws_[a-z0-9-]{8,100}$/i.test(workspaceId);
const isElsewhere = (folder: string) => /^(?:cloud|git|browser):\/\//i.test(folder);

/**
 * After a new installation this machine is another device to the cloud. Offers it the folders that
 * it had before. True if any was taken back.
 */
export async function reclaimFolders(
  { projects, devices = [] }: WorkspaceConfiguration,
  { uid, localBridge, status, offered }: ReclaimOptions,
): Promise<boolean> {
  const machineKey = status?.machineKey;
  if (!machineKey || !localBridge?.reclaim) return false;
  const earlier = devices.filter(
    (device) => device.machineKey === machineKey && (device.clientKind ?? "desktop") === "desktop",
  );
  const own = new Set(
    earlier.flatMap(({ deviceId, aliasDeviceIds = [] }) => [deviceId, ...aliasDeviceIds]),
  );
  const isOwn = (copy: Replica) => copy.machineKey === machineKey || own.has(copy.deviceId);

  const candidates = projects.flatMap((project) => {
    if (project.storageMode !== "local" || project.available !== false) return [];
    const copy = project.replicas?.find(
      (each) => !each.online && isWorkspace(each) && isLocal(each) && isOwn(each),
    );
    const cwd = (copy?.cwd ?? project.cwd).trim();
    if (!copy || !cwd || isElsewhere(cwd)) return [];
    const { workspaceId, syncPolicy = "local" } = copy;
    return [{ workspaceId, projectId: project.id, cwd, syncPolicy }];
  });
  const isNew = ({ workspaceId }: { workspaceId: string }) =>
    !offered.has(`${uid} ${workspaceId}`) && offered.add(`${uid} ${workspaceId}`);
  const fresh = candidates.filter(isNew);
  if (fresh.length === 0) return false;
  const answer = await localBridge.reclaim(uid, fresh).catch(() => undefined);
  return (answer?.reclaimed.length ?? 0) > 0;
}
