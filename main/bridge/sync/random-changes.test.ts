import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { BridgeError } from "../context.ts";
import type { Device } from "./device-for-tests.ts";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();

/** The same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

const names = ["a.txt", "b.txt", "c/d.txt", "c/e.txt", "c/f/g.txt", ".env", "h"];

function filesIn(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: "utf8" });
  const files = paths.filter((path) => statSync(join(folder, path)).isFile());
  return Object.fromEntries(
    files.toSorted().map((path) => [path, readFileSync(join(folder, path), "utf8")]),
  );
}

/** Everything that was ever written into a line of a file is somewhere: in a folder, or in a copy of what was replaced. */
function lostLines(devices: readonly Device[], written: ReadonlySet<string>): string[] {
  const places = devices.flatMap(({ folder, home }) => [
    folder,
    join(home, "local-bridge/rollback"),
  ]);
  const texts = places.flatMap((place) => Object.values(filesIn(place)));
  const kept = new Set(texts.flatMap((text) => text.split("\n")));
  return [...written].filter((line) => !kept.has(line));
}

/** Settles whatever stands in the way, until both folders are the same. */
async function settle(devices: readonly Device[], roll: (sides: number) => number): Promise<void> {
  for (let round = 0; round < 20; round += 1) {
    let isQuiet = true;
    for (const device of devices) {
      const { bridge, workspaceId } = device;
      try {
        await device.sync();
      } catch (error) {
        isQuiet = false;
        const isConflict = error instanceof BridgeError && error.code === "sync_conflict";
        if (!isConflict) throw error;
        const files = bridge.sync.status(workspaceId).conflicts ?? [];
        const choice = roll(2) === 0 ? "local" : "cloud";
        await bridge.sync.review(workspaceId, files, choice).catch(() => {});
      }
    }
    const [one, two] = devices.map(({ folder }) => JSON.stringify(filesIn(folder)));
    if (isQuiet && one === two) return;
  }
  expect(filesIn(devices[0]!.folder)).toEqual(filesIn(devices[1]!.folder));
}

test.each([1, 2, 3])(
  "whatever happens to both folders, in the end they are equal and no line is lost (%i)",
  { timeout: 200_000 },
  async (seed) => {
    const roll = dice(seed);
    all.one.write("a.txt", "1\n2\n3\n4\n5\n");
    await all.share();
    const devices = [all.one, all.two] as const;
    const written = new Set<string>();
    const change = (device: Device, step: number) => {
      const name = names[roll(names.length)]!;
      const path = join(device.folder, name);
      const old = device.has(name) && statSync(path).isFile() ? device.read(name) : undefined;
      const action = roll(6);
      if (action === 0 && old !== undefined) {
        // A line goes only where somebody takes it out.
        for (const line of old.split("\n")) written.delete(line);
        rmSync(path);
      } else if (action === 1 && old !== undefined) {
        const target = names[roll(names.length)]!;
        if (device.has(target) || isInTheWay(device, target)) return;
        mkdirSync(dirname(join(device.folder, target)), { recursive: true });
        renameSync(path, join(device.folder, target));
      } else if (!isInTheWay(device, name)) {
        const line = `${device.name} ${step}`;
        written.add(line);
        const lines = (old ?? "").split("\n");
        lines.splice(roll(lines.length + 1), 0, line);
        device.write(name, lines.join("\n"));
      }
    };
    for (let step = 0; step < 40; step += 1) {
      const device = devices[roll(2)]!;
      const event = roll(12);
      if (event < 7) change(device, step);
      else if (event < 10) await device.sync().catch(() => {});
      else if (event === 10) {
        const pass = device.bridge.sync.run(device.workspaceId).catch(() => {});
        await new Promise((resolve) => setTimeout(resolve, roll(300)));
        await device.restart();
        await pass;
      } else {
        await all.cloud.service.leave();
        await device.sync().catch(() => {});
        await all.cloud.service.back();
      }
    }
    await settle(devices, roll);
    expect(lostLines(devices, written)).toEqual([]);
  },
);

/** A file where a folder is wanted, or the other way round. */
function isInTheWay(device: Device, name: string): boolean {
  const path = join(device.folder, name);
  if (device.has(name) && !statSync(path).isFile()) return true;
  for (let parent = dirname(name); parent !== "."; parent = dirname(parent)) {
    if (device.has(parent) && statSync(join(device.folder, parent)).isFile()) return true;
  }
  return false;
}
