import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import type { DeviceRow } from "../../facts/devices/device-rows.ts";
import { normalisePlatform } from "../../facts/devices/platforms.ts";

/** People write the name of one computer in several ways, and systems add to it. */
export const nameKey = (name = ""): string =>
  name
    .trim()
    .replace(/\.local$/i, "")
    .replace(/[-_.\s]+/g, " ")
    .trim()
    .toLowerCase();

/** A copy of a project, as far as it tells where it lies. */
export interface PlacedCopy {
  deviceId?: string | undefined;
  workspaceId?: string | undefined;
  machineKey?: string | null | undefined;
  deviceName?: string | null | undefined;
  platform?: string | null | undefined;
}

export interface ThisDeviceOptions {
  devices: readonly DeviceRow[];
  bridge: BridgeStatus | undefined;
  /** Under which id the cloud knows this page. */
  pageId: string | undefined;
  /** The page runs in the program, and not in a browser. */
  hasBridge: boolean;
}

/** Knows what belongs to the computer in front of the user, under whichever id it was registered. */
export class ThisDevice {
  /** Enough is known to tell this device from others. */
  readonly isKnown: boolean;
  readonly #options: ThisDeviceOptions;
  readonly #byId: ReadonlyMap<string, DeviceRow>;
  readonly #ids: Set<string>;
  readonly #machineKey: string | undefined;
  readonly #name: string;
  readonly #platform: string | undefined;

  constructor(options: ThisDeviceOptions) {
    const { devices, bridge, pageId, hasBridge } = options;
    this.#options = options;
    this.#byId = new Map([
      ...devices.flatMap((row) => (row.aliasDeviceIds ?? []).map((id) => [id, row] as const)),
      ...devices.map((row) => [row.deviceId, row] as const),
    ]);
    const row = this.row(bridge?.deviceId);
    const key = bridge?.machineKey ?? row?.machineKey ?? this.row(pageId)?.machineKey;
    this.#machineKey = key;
    this.#ids = new Set([bridge?.deviceId, pageId].filter((id) => id !== undefined));
    for (const { deviceId, aliasDeviceIds = [], machineKey, clientKind = "desktop" } of devices) {
      const isSameMachine =
        key !== undefined && machineKey === key && (!hasBridge || clientKind === "desktop");
      if (!this.#ids.has(deviceId) && !isSameMachine) continue;
      for (const id of [deviceId, ...aliasDeviceIds]) this.#ids.add(id);
    }
    this.#name = nameKey(bridge?.deviceName ?? row?.deviceName);
    this.#platform = normalisePlatform(bridge?.platform ?? row?.platform);
    this.isKnown = Boolean(bridge?.deviceId ?? key ?? this.row(pageId));
  }

  row(deviceId: string | null | undefined): DeviceRow | undefined {
    return deviceId ? this.#byId.get(deviceId) : undefined;
  }

  has(copy: PlacedCopy): boolean {
    const { bridge, hasBridge } = this.#options;
    const { deviceId, workspaceId } = copy;
    if (bridge?.mounts.some((mount) => mount.workspaceId === workspaceId)) return true;
    if (deviceId && this.#ids.has(deviceId)) return true;
    const row = this.row(deviceId);
    const key = copy.machineKey ?? row?.machineKey;
    if (key && this.#machineKey) return key === this.#machineKey;
    return hasBridge && !key && !row && this.#isNamesake(copy);
  }

  /** Nothing but its name speaks for it, and nothing against it. */
  #isNamesake({ deviceName, platform }: PlacedCopy): boolean {
    const name = nameKey(deviceName ?? "");
    const system = normalisePlatform(platform ?? undefined);
    if (!name || name !== this.#name) return false;
    if (system && this.#platform && system !== this.#platform) return false;
    return this.#options.devices
      .filter((row) => row.machineKey && nameKey(row.deviceName) === name)
      .every(({ machineKey }) => machineKey === this.#machineKey);
  }
}
