import type { DeviceRow } from "./device-rows.ts";

interface Replica {
  deviceId?: string;
  deviceName?: string;
  machineKey?: string;
  platform?: string;
}

/** What of a project tells where it lies. */
export interface PlacedProject {
  primaryDeviceId?: string;
  replicas?: readonly Replica[];
}

export interface ProjectDevice {
  name: string | undefined;
  platform: string | undefined;
  hardwareModel: string | undefined;
}

const macName = /\b(?:MacBook|Mac ?mini|Mac ?Studio|Mac ?Pro|iMac)\b/i;

/** The device that holds a local project. */
export function projectPrimaryDevice(
  project: PlacedProject | undefined,
  devices: readonly DeviceRow[] = [],
): ProjectDevice | undefined {
  if (!project) return undefined;
  const { primaryDeviceId, replicas = [] } = project;
  const replica =
    replicas.find((each) =>
      primaryDeviceId ? each.deviceId === primaryDeviceId : each.deviceName,
    ) ?? replicas[0];
  const id = primaryDeviceId ?? replica?.deviceId;
  const row =
    devices.find(
      (device) => id && [device.deviceId, ...(device.aliasDeviceIds ?? [])].includes(id),
    ) ?? devices.find((device) => replica?.machineKey && device.machineKey === replica.machineKey);

  const name = row?.deviceName ?? replica?.deviceName;
  const guessed = name && macName.test(name) ? "macos" : undefined;
  return {
    name,
    platform: row?.platform ?? replica?.platform ?? guessed,
    hardwareModel: row?.hardwareModel ?? name,
  };
}

/** A message that waits until its device is online. */
interface WaitingTask {
  status: string;
  requiresBrowser?: boolean;
  sourceTurnId?: string;
  order?: number;
  createdAt: number;
}

/** The messages that the user still waits for, in their order. */
export const queuedDeviceTasks = <Task extends WaitingTask>(tasks: readonly Task[]): Task[] =>
  tasks
    .filter(({ status }) => status === "queued" || status === "claimed")
    .filter(({ requiresBrowser, sourceTurnId }) => !requiresBrowser && !sourceTurnId)
    .toSorted((a, b) => (a.order ?? a.createdAt) - (b.order ?? b.createdAt));
