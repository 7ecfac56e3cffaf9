import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { expect, test } from "vitest";
import { neededDevice } from "../../chat/conversation/turn/needed-device.ts";
import { splitCurrentDevice } from "../../settings/devices/current-device.ts";
import { deviceGroups } from "./project-devices.ts";

const bridge = {
  connected: true,
  deviceId: "shed",
  machineKey: "m1",
  clientKind: "desktop",
  deviceName: "Potting-Shed.local",
  platform: "linux",
  formFactor: "computer",
  mounts: [{ workspaceId: "ws_garden" }],
} as BridgeStatus;

const devices = [
  { deviceId: "shed", machineKey: "m1", deviceName: "Potting shed", online: true },
  { deviceId: "attic", machineKey: "m2", deviceName: "Attic", aliasDeviceIds: ["attic-old"] },
  { deviceId: "attic-2", machineKey: "m2", deviceName: "Attic", online: true },
];

const copyOn = (deviceId: string, more: object = {}) => ({
  deviceId,
  workspaceId: "ws_1",
  ...more,
});

const project = (name: string, fields: Partial<ProjectRecord>): ProjectRecord => ({
  id: name,
  name,
  cwd: `/home/ada/${name}`,
  createdAt: "2026-06-01T10:00:00.000Z",
  storageMode: "local",
  ...fields,
});

test("projects stand under the device on which they lie, whichever of its names tells it", () => {
  const all = [
    project("own id", { replicas: [copyOn("shed")] }),
    project("own folder", { replicas: [copyOn("x", { workspaceId: "ws_garden" })] }),
    project("own machine", { replicas: [copyOn("x", { machineKey: "m1" })] }),
    project("own name", { replicas: [copyOn("x", { deviceName: "potting shed" })] }),
    project("in the cloud", { storageMode: "cloud", replicas: [copyOn("attic")] }),
    project("one", { replicas: [copyOn("attic-old")], available: false }),
    project("two", { replicas: [copyOn("attic-2", { online: true })] }),
    project("three", { replicas: [copyOn("attic-1", { deviceName: "attic " })] }),
    project("lost", { replicas: [copyOn("gone", { deviceName: "Cellar" })], available: false }),
  ];
  const options = { devices, bridge, pageId: "page", hasBridge: true };
  const { here, elsewhere } = deviceGroups(all, (each) => each, options);
  expect(here.map(({ name }) => name)).toEqual([
    "own id",
    "own folder",
    "own machine",
    "own name",
    "in the cloud",
  ]);
  expect(
    elsewhere.map(({ key, name, isOnline, items }) => [key, name, isOnline, items.length]),
  ).toEqual([
    ["mk:m2", "Attic", true, 3],
    ["name:cellar", "Cellar", false, 1],
  ]);
});

test("earlier entries of this computer are this device, which is online while one of them is", () => {
  const rows = [
    { deviceId: "old", machineKey: "m1", deviceName: "Shed", online: false },
    { deviceId: "shed", machineKey: "m1", online: false, mountCount: 3 },
    { deviceId: "attic", online: true },
  ];
  const here = { bridge, pageId: "page", platform: "linux", appVersion: "0.9.4" };
  const { current, others } = splitCurrentDevice(rows, here);
  expect(current).toMatchObject({
    deviceId: "shed",
    deviceName: "Potting-Shed.local",
    online: true,
    mountCount: 3,
    appVersion: "0.9.4",
  });
  expect(others.map(({ deviceId }) => deviceId)).toEqual(["attic"]);
});

const call = (tool: string, result: object) => ({ id: tool, type: "mcpToolCall", tool, result });
const away = { status: "device_offline", deviceName: "Attic" };

test.each([
  ["a browser's device", [call("browser_act", away)], undefined, "browser-use"],
  [
    "one that a helper needed",
    [{ id: "h", type: "agent", items: [call("computer_act", { structuredContent: away })] }],
    undefined,
    "computer-use",
  ],
  ["one that the turn itself needed", [], "device_offline", undefined],
])("a turn tells of %s that is away", (_what, items, error, requiredCapability) => {
  const { device } = neededDevice({ items, ...(error && { error }) });
  expect(device).toBeDefined();
  expect(device?.requiredCapability).toBe(requiredCapability);
});
