import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import { type DeviceRow, mergeDeviceRows } from "../../facts/devices/device-rows.ts";
import { normalisePlatform } from "../../facts/devices/platforms.ts";

interface ThisDevice {
  /** How the program on this computer is connected. */
  bridge: BridgeStatus | undefined;
  /** Under which id the cloud knows this page. */
  pageId: string | undefined;
  platform: string | undefined;
  appVersion: string | undefined;
}

/** Tells the device in front of the user from all others. It may have several entries. */
export function splitCurrentDevice(
  rows: readonly DeviceRow[],
  { bridge, pageId, platform, appVersion }: ThisDevice,
): { current: DeviceRow | undefined; others: DeviceRow[] } {
  const id = bridge?.deviceId ?? pageId;
  const isOwn = (row: DeviceRow) =>
    row.deviceId === bridge?.deviceId || row.deviceId === pageId || isEarlier(row, bridge);
  const merged = mergeDeviceRows(rows);
  const own = merged.filter(isOwn);
  const others = merged.filter((row) => !isOwn(row));
  const row = own.find(({ deviceId }) => deviceId === id) ?? own[0];
  if (id === undefined || (!row && !bridge?.deviceId)) return { current: undefined, others };

  const { connected, mounts = [], ...known } = bridge ?? {};
  const told = Object.fromEntries(Object.entries(known).filter(([, value]) => value));
  const current = {
    ...row,
    ...(appVersion && !row?.appVersion && { appVersion }),
    ...told,
    deviceId: id,
    online: connected === true || own.some(({ online }) => online),
    hasGoogleSubscription: own.some(({ hasGoogleSubscription }) => hasGoogleSubscription),
    mountCount: Math.max(mounts.length, ...own.map(({ mountCount = 0 }) => mountCount)),
  } as DeviceRow;
  const system = normalisePlatform(current.platform ?? platform);
  return { current: { ...current, ...(system && { platform: system }) }, others };
}

/** What this computer was called before. */
const isEarlier = (
  { online, machineKey, clientKind = "desktop" }: DeviceRow,
  bridge: BridgeStatus | undefined,
) =>
  !online &&
  bridge?.machineKey !== undefined &&
  machineKey === bridge.machineKey &&
  clientKind === bridge.clientKind;
