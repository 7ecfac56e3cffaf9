import { createTranslator } from "@zundra/localization/strings";
import type { Translate } from "@zundra/localization/strings";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import {
  deviceFormFactor,
  devicesByPresence,
  readCachedDevices,
  readDeviceCache,
  reconcileDeviceRows,
} from "../../facts/devices/device-rows.ts";
import { projectPrimaryDevice, queuedDeviceTasks } from "../../facts/devices/project-device.ts";
import { normalisePlatform, platformLabel } from "../../facts/devices/platforms.ts";
import { currentBrowserName, deviceSentence, relativeTime, versionLabel } from "./device-text.tsx";

const now = Date.parse("2026-03-01T12:00:00Z");
const ago = (seconds: number) => new Date(now - seconds * 1000).toISOString();

test.each([
  [100, "2 minutes ago"],
  [-30, "now"],
  [59, "59 seconds ago"],
  [5_400, "2 hours ago"],
  [90_000, "yesterday"],
])("%d seconds ago reads %j", (seconds, text) => {
  expect(relativeTime(ago(seconds), now, "en")).toBe(text);
});

test("names of platforms, versions and browsers are put in order", () => {
  expect([" Win32 ", "darwin", "Plan9", ""].map(normalisePlatform)).toEqual([
    "windows",
    "macos",
    "plan9",
    undefined,
  ]);
  expect([platformLabel("mac"), platformLabel("Plan9")]).toEqual(["macOS", "Plan9"]);
  expect([versionLabel(" 1.2 "), versionLabel("V2"), versionLabel("")]).toEqual([
    "v1.2",
    "V2",
    undefined,
  ]);
  const agent = "Mozilla/5.0 Chrome/130.0 Safari/537.36";
  expect(currentBrowserName(agent)).toBe("Google Chrome");
  expect(currentBrowserName(`${agent} Edg/130.0`)).toBe("Microsoft Edge");
  expect(deviceFormFactor({ platform: "ipados" })).toBe("tablet");
});

const sentence = (device?: string, translate = createTranslator()) =>
  renderToStaticMarkup(
    deviceSentence(
      translate,
      "shell.offlineActionUnavailableNamed",
      "shell.offlineActionUnavailable",
      device,
    ),
  );

/** A text that loses signs it doesn't know. */
const plain: Translate = (_key, { device } = {}) =>
  `On ${String(device).replace(/[\ue000\ue001]/g, "")}`;

test("a device's name stands apart in its sentence", () => {
  expect(sentence("מחשב")).toBe("Available when <bdi>מחשב</bdi> is online");
  expect(sentence()).toBe("Available when this device is online");
  expect(sentence("Mac", plain)).toBe("On Mac");
});

test("the cloud's list of devices is complete, the cache knows when they were last online", () => {
  const cached = [
    { deviceId: "a", lastConfirmedOnlineAt: ago(60) },
    { deviceId: "gone", lastConfirmedOnlineAt: ago(10) },
  ];
  const fresh = [
    { deviceId: "a", platform: "darwin" },
    { deviceId: "b", online: true },
    { deviceId: "c", lastActiveAt: ago(-120) },
    { deviceId: "b", mountCount: 2 },
  ];
  const rows = reconcileDeviceRows(cached, fresh, now);
  expect(rows.map((row) => [row.deviceId, row.lastConfirmedOnlineAt])).toEqual([
    ["b", ago(0)],
    ["a", ago(60)],
    ["c", undefined],
  ]);
  expect(rows[0]).toMatchObject({ online: true, mountCount: 2 });
  const { online, offline } = devicesByPresence(rows);
  expect([online, offline].map((list) => list.map((row) => row.deviceId))).toEqual([["b"], ["a"]]);
});

test("a stored list is read field by field, and only for its owner", () => {
  const rows = [
    { deviceId: "a", mountCount: 2.7, online: true, formFactor: "toaster", deviceName: 5 },
    { deviceId: 7 },
    null,
  ];
  expect(readDeviceCache({ owner: "me", rows }, "me")).toEqual([
    { deviceId: "a", mountCount: 2, online: false, hasGoogleSubscription: false },
  ]);
  expect(readDeviceCache({ owner: "you", rows }, "me")).toEqual([]);
  // There is no storage here.
  expect(readCachedDevices("me", [{ deviceId: "b", online: true }])).toHaveLength(1);
});

test("a project's device is its first one, known by the row's newer name", () => {
  const project = {
    primaryDeviceId: "old",
    replicas: [{ deviceId: "x" }, { deviceId: "old", deviceName: "Desk" }],
  };
  expect(projectPrimaryDevice(project)?.name).toBe("Desk");
  const row = { deviceId: "new", aliasDeviceIds: ["old"], deviceName: "Study" };
  expect(projectPrimaryDevice(project, [row])?.name).toBe("Study");
  expect(projectPrimaryDevice(undefined)).toBeUndefined();
});

test("only the user's own messages wait for a device", () => {
  const tasks = [
    { status: "queued", createdAt: 3 },
    { status: "claimed", createdAt: 9, order: 1 },
    { status: "queued", createdAt: 1, requiresBrowser: true },
    { status: "queued", createdAt: 1, sourceTurnId: "t" },
    { status: "failed", createdAt: 1 },
  ];
  expect(queuedDeviceTasks(tasks)).toEqual([tasks[1], tasks[0]]);
});
