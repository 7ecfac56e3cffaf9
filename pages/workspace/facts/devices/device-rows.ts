import { isRecord } from "@zundra/protocol/values";
import { normalisePlatform } from "./platforms.ts";

const clientKinds = ["desktop", "extension", "web", "mobile"] as const;
const formFactors = ["computer", "phone", "tablet", "browser", "mobile"] as const;

/** A device of the account, as the cloud workspace lists it. */
export interface DeviceRow {
  deviceId: string;
  /** Earlier ids of the same device. */
  aliasDeviceIds?: readonly string[];
  machineKey?: string;
  clientKind?: (typeof clientKinds)[number];
  deviceName?: string;
  platform?: string;
  formFactor?: (typeof formFactors)[number];
  appVersion?: string;
  osVersion?: string;
  hardware?: string;
  hardwareModel?: string;
  online?: boolean;
  lastSeenAt?: string;
  lastActiveAt?: string;
  ephemeral?: boolean;
  mountCount?: number;
  hasGoogleSubscription?: boolean;
  /** Kept by the pages: the cloud tells only of now. */
  lastConfirmedOnlineAt?: string;
}

const mostRows = 100;
/** Clocks of devices differ a little. */
const tolerance = 60_000;

/** A time that can be true, in its normal form. */
export function sanitiseTimestamp(value: unknown, now = Date.now()): string | undefined {
  const time = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return time > 0 && time <= now + tolerance ? new Date(time).toISOString() : undefined;
}

const defined = <Row extends object>(row: Row): Row =>
  Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined)) as Row;

/** One row for each device, in the place of its first. */
export function mergeDeviceRows(rows: readonly DeviceRow[]): DeviceRow[] {
  const merged = new Map<string, DeviceRow>();
  for (const row of rows) {
    const before = merged.get(row.deviceId);
    merged.set(
      row.deviceId,
      defined({
        ...before,
        ...defined(row),
        platform: normalisePlatform(row.platform ?? before?.platform),
        online: Boolean(before?.online || row.online),
        mountCount: Math.max(before?.mountCount ?? 0, row.mountCount ?? 0),
        hasGoogleSubscription: Boolean(before?.hasGoogleSubscription || row.hasGoogleSubscription),
      }) as DeviceRow,
    );
  }
  return [...merged.values()];
}

/** The fresh list, which is complete, with what the cached one remembers of each device. */
export function reconcileDeviceRows(
  cached: readonly DeviceRow[],
  fresh: readonly DeviceRow[],
  now = Date.now(),
): DeviceRow[] {
  const remembered = new Map(cached.map((row) => [row.deviceId, row.lastConfirmedOnlineAt]));
  const confirmed = (row: DeviceRow) =>
    row.online
      ? (sanitiseTimestamp(row.lastSeenAt, now) ?? new Date(now).toISOString())
      : (sanitiseTimestamp(row.lastActiveAt, now) ??
        sanitiseTimestamp(remembered.get(row.deviceId), now));
  return mergeDeviceRows(fresh)
    .map((row) => defined({ ...row, lastConfirmedOnlineAt: confirmed(row) }) as DeviceRow)
    .toSorted((a, b) => compareTexts(b.lastConfirmedOnlineAt, a.lastConfirmedOnlineAt))
    .slice(0, mostRows);
}

const compareTexts = (a = "", b = "") => (a < b ? -1 : Number(a > b));

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

const oneOf = <Value extends string>(values: readonly Value[], value: unknown) =>
  values.find((known) => known === value);

function storedRow(row: unknown): DeviceRow[] {
  if (!isRecord(row) || typeof row.deviceId !== "string") return [];
  const count = typeof row.mountCount === "number" ? Math.floor(row.mountCount) : 0;
  return [
    defined({
      deviceId: row.deviceId,
      machineKey: textOf(row.machineKey),
      clientKind: oneOf(clientKinds, row.clientKind),
      deviceName: textOf(row.deviceName),
      platform: textOf(row.platform),
      formFactor: oneOf(formFactors, row.formFactor),
      appVersion: textOf(row.appVersion),
      osVersion: textOf(row.osVersion),
      hardware: textOf(row.hardware),
      hardwareModel: textOf(row.hardwareModel),
      online: false,
      mountCount: Number.isFinite(count) ? Math.max(0, count) : 0,
      hasGoogleSubscription: row.hasGoogleSubscription === true,
      lastConfirmedOnlineAt: sanitiseTimestamp(row.lastConfirmedOnlineAt),
    }) as DeviceRow,
  ];
}

/** The rows that were stored for this owner. */
export function readDeviceCache(stored: unknown, owner: string): DeviceRow[] {
  if (!isRecord(stored) || stored.owner !== owner || !Array.isArray(stored.rows)) return [];
  return stored.rows.flatMap(storedRow).slice(0, mostRows);
}

/** Left behind by a browser that no longer reaches the workspace. */
export const isStaleBrowserBridge = (row: DeviceRow): boolean =>
  !row.online && row.deviceName === "Web Browser Bridge";

const withoutStale = (rows: readonly DeviceRow[]) =>
  rows.filter((row) => !isStaleBrowserBridge(row));

const deviceCacheKey = (owner: string): string => `zundra.settings.devices.v2:${owner}`;

const storedFields = [
  "deviceId",
  "machineKey",
  "clientKind",
  "deviceName",
  "platform",
  "formFactor",
  "appVersion",
  "osVersion",
  "hardware",
  "hardwareModel",
  "mountCount",
  "hasGoogleSubscription",
  "lastConfirmedOnlineAt",
] as const satisfies readonly (keyof DeviceRow)[];

/** Keeps them for the next time; whether they are online now is no use then. */
export function saveDeviceCache(owner: string, rows: readonly DeviceRow[]): void {
  const stored = rows
    .slice(0, mostRows)
    .map((row) => Object.fromEntries(storedFields.map((field) => [field, row[field]])));
  try {
    localStorage.setItem(deviceCacheKey(owner), JSON.stringify({ owner, rows: stored }));
  } catch {
    // Without storage the next list starts empty.
  }
}

/** The devices to show before the cloud has answered. */
export function readCachedDevices(
  owner: string,
  serverDevices?: readonly DeviceRow[],
): DeviceRow[] {
  let cached: DeviceRow[] = [];
  try {
    localStorage.removeItem(`zundra.settings.devices.v1:${owner}`);
    cached = readDeviceCache(
      JSON.parse(localStorage.getItem(deviceCacheKey(owner)) ?? "null"),
      owner,
    );
  } catch {
    // Without storage the list starts empty.
  }
  const rows = withoutStale(cached);
  return serverDevices ? withoutStale(reconcileDeviceRows(rows, serverDevices)) : rows;
}

/** The devices that are or once were online; others were never more than registered. */
export function devicesByPresence(devices: readonly DeviceRow[]) {
  const rows = mergeDeviceRows(devices);
  return {
    online: rows.filter((row) => row.online),
    offline: rows.filter((row) => !row.online && sanitiseTimestamp(row.lastConfirmedOnlineAt)),
  };
}

const formFactorByPlatform: Readonly<Record<string, string>> = {
  web: "browser",
  ipados: "tablet",
  ios: "mobile",
  android: "mobile",
  macos: "computer",
  windows: "computer",
  linux: "computer",
};

export const deviceFormFactor = ({
  formFactor,
  platform,
}: Pick<DeviceRow, "formFactor" | "platform">): string =>
  formFactor ?? formFactorByPlatform[normalisePlatform(platform) ?? ""] ?? "generic";
