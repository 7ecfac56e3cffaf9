import { readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Device } from "./device-for-tests.ts";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();

/** What each device has in the end where both began with a file of that name, if it isn't a new one. */
const clashes: [name: string, one: string[], two: string[]][] = [
  ["case", ["case"], ["CASE"]],
  ["tree", ["tree"], ["tree/a", "tree/b/c"]],
  ["leaf", ["leaf/a", "leaf/b/c"], ["leaf"]],
  ["new", ["new"], ["new/a", "new/b/c"]],
];

function change(device: Device, name: string, paths: readonly string[]): void {
  rmSync(join(device.folder, name), { force: true });
  for (const path of paths) device.write(path, device.name);
}

const filesIn = (device: Device) =>
  readdirSync(device.folder, { recursive: true, encoding: "utf8" })
    .filter((path) => statSync(join(device.folder, path)).isFile())
    .toSorted();

test.each(["local", "cloud"] as const)(
  "of a file and what took its place on the other device, the user's choice stays on both (%s)",
  async (choice) => {
    const { one, two } = all;
    for (const [name] of clashes) if (name !== "new") one.write(name, "start");
    await all.share();
    // A device that is on could send a part of its changes at any time.
    await two.bridge.close();
    for (const [name, ones, twos] of clashes) {
      change(one, name, ones);
      change(two, name, twos);
    }
    await one.sync();
    await two.restart();
    await expect(two.sync()).rejects.toThrow("sync_conflict");
    const files = two.bridge.sync.status(two.workspaceId).conflicts ?? [];
    await two.bridge.sync.review(two.workspaceId, files, choice);
    await one.sync();
    const chosen = choice === "local" ? two : one;
    const expected = clashes.flatMap(([, ones, twos]) => (chosen === one ? ones : twos)).toSorted();
    for (const device of [one, two]) {
      expect(filesIn(device)).toEqual(expected);
      expect(new Set(expected.map((path) => device.read(path)))).toEqual(new Set([chosen.name]));
    }
  },
);
