import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { DeviceRow } from "../../facts/devices/device-rows.ts";
import { type PlacedProject, projectPrimaryDevice } from "../../facts/devices/project-device.ts";
import { cachedLocalBridgeStatus } from "../../kit/devices/bridge-status.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { nameKey, ThisDevice, type ThisDeviceOptions } from "./this-device.ts";

/** What lies on another device. */
export interface DeviceGroup<Item> {
  key: string;
  deviceId?: string | undefined;
  /** Absent where nobody knows what the device is called. */
  name?: string | undefined;
  isOnline: boolean;
  items: Item[];
  /** When it was last in use, in milliseconds since 1970. */
  activeAt: number;
}

type Project = Pick<
  ProjectRecord,
  "cwd" | "createdAt" | "kind" | "storageMode" | "available" | "replicas" | "primaryDeviceId"
>;

const timeOf = (time: string | undefined) => Date.parse(time ?? "") || 0;
const activityOf = (row: DeviceRow | undefined) =>
  Math.max(timeOf(row?.lastActiveAt), timeOf(row?.lastSeenAt));

/** Its files lie on a device, and not in the cloud. */
function isDeviceBound({ cwd, kind, storageMode }: Project): boolean {
  if (cwd.startsWith("browser://")) return false;
  if (storageMode) return storageMode === "local";
  return kind === "desktop" && !/^(?:cloud|git):\/\//.test(cwd);
}

interface Away {
  deviceId: string | undefined;
  machineKey: string | undefined;
  name: string | undefined;
  isOnline: boolean;
}

/** Where the project lies, if that is another device. */
function awayPlace(
  project: Project,
  own: ThisDevice,
  devices: readonly DeviceRow[],
  hasBridge: boolean,
): Away | undefined {
  const { available, replicas = [], primaryDeviceId } = project;
  const isPlaced = replicas.length > 0 || Boolean(primaryDeviceId);
  if (isDeviceBound(project) && isPlaced) {
    const isOwn =
      own.isKnown || !hasBridge
        ? replicas.length > 0
          ? replicas.some((copy) => own.has(copy))
          : own.has({ deviceId: primaryDeviceId ?? undefined })
        : available !== false;
    if (isOwn) return undefined;
  } else if (available !== false || project.storageMode !== "local") return undefined;

  const copy = replicas.find(({ online }) => online) ?? replicas[0];
  const deviceId = copy?.deviceId ?? primaryDeviceId ?? undefined;
  const placed = (copy ? { replicas: [copy] } : project) as PlacedProject;
  const isReached = copy ? copy.online !== false : own.row(deviceId)?.online === true;
  return {
    deviceId,
    machineKey: copy?.machineKey ?? undefined,
    name: projectPrimaryDevice(placed, devices)?.name,
    isOnline: available !== false && isReached,
  };
}

/** Parts what lies on other devices from what is here, or everywhere; a group for each device. */
export function deviceGroups<Item>(
  items: readonly Item[],
  projectOf: (item: Item) => Project | undefined,
  options: ThisDeviceOptions,
): { here: Item[]; elsewhere: DeviceGroup<Item>[] } {
  const { devices, hasBridge } = options;
  const own = new ThisDevice(options);
  const here: Item[] = [];
  const groups = new Map<string, DeviceGroup<Item>>();
  for (const item of items) {
    const project = projectOf(item);
    const place = project && awayPlace(project, own, devices, hasBridge);
    if (!place) {
      here.push(item);
      continue;
    }
    const row = own.row(place.deviceId) ?? bestRow(devices, place);
    const name = row?.deviceName?.trim() || place.name;
    const machineKey = place.machineKey ?? row?.machineKey ?? onlyMachineOf(devices, name);
    const key = machineKey
      ? `mk:${machineKey}`
      : name
        ? `name:${nameKey(name)}`
        : place.deviceId
          ? `id:${place.deviceId}`
          : "offline";
    const known = groups.get(key);
    const isOnline = place.isOnline || known?.isOnline === true || row?.online === true;
    groups.set(key, {
      key,
      deviceId: known?.deviceId ?? (row?.online ? row.deviceId : place.deviceId),
      name: known?.name ?? name,
      isOnline,
      items: [...(known?.items ?? []), item],
      activeAt: Math.max(known?.activeAt ?? 0, timeOf(project.createdAt), activityOf(row)),
    });
  }
  const elsewhere = [...groups.values()].toSorted(
    (a, b) =>
      Number(b.isOnline) - Number(a.isOnline) ||
      Number(Boolean(b.name)) - Number(Boolean(a.name)) ||
      b.activeAt - a.activeAt ||
      (a.name ?? "").localeCompare(b.name ?? ""),
  );
  return { here, elsewhere };
}

/** The same for whoever isn't drawn anew when the program's connection changes. */
export function placesOf<Item extends { id: string }>(
  store: Pick<WorkspaceController, "api">,
  items: readonly Item[],
  { projects, devices = [] }: Pick<WorkspaceSnapshot, "projects" | "devices">,
  bridge = cachedLocalBridgeStatus(store),
): ReturnType<typeof deviceGroups<Item>> {
  const { cloudDevices, localBridge } = store.api ?? {};
  if (!cloudDevices) return { here: [...items], elsewhere: [] };
  const byId = new Map(projects.map((project) => [project.id, project]));
  const pageId = cloudDevices.deviceId;
  const hasBridge = Boolean(localBridge);
  return deviceGroups(items, ({ id }) => byId.get(id), { devices, bridge, pageId, hasBridge });
}

/** An older entry of a device may not tell which machine it is. Its name does, where no other has it. */
function onlyMachineOf(devices: readonly DeviceRow[], name = ""): string | undefined {
  const named = devices.filter((row) => name && nameKey(row.deviceName) === nameKey(name));
  const machines = new Set(named.flatMap(({ machineKey }) => machineKey ?? []));
  return machines.size === 1 ? [...machines][0] : undefined;
}

/** A device may be registered several times: the entry that is online counts, or the newest. */
function bestRow(devices: readonly DeviceRow[], { machineKey, name }: Away) {
  const sameMachine = devices.filter((row) => machineKey && row.machineKey === machineKey);
  const sameName = devices.filter((row) => name && nameKey(row.deviceName) === nameKey(name));
  const candidates = sameMachine.length > 0 ? sameMachine : sameName;
  return candidates.toSorted(
    (a, b) =>
      Number(b.online ?? false) - Number(a.online ?? false) || activityOf(b) - activityOf(a),
  )[0];
}
