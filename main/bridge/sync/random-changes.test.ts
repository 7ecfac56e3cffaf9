import { randomInt } from "node:crypto";
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, relative } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { expect, test } from "vitest";
import { BridgeError } from "../context.ts";
import type { Device } from "./device-for-tests.ts";
import { devicesForTests } from "./devices-for-tests.ts";
import { type DiskForTests, disksForTests } from "./disks-for-tests.ts";

const all = devicesForTests();
const makeDisk = disksForTests();

/** The same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

const names = ["a.txt", "b.txt", "c/d.txt", "c/e.txt", "c/f/g.txt", ".env", "h"];
/** Some of them lead out together. */
const links = { l: "a.txt", "c/up": "..", "c/f/in": "../d.txt", out: "c/up/..", through: "c/up/h" };

/** Files by their texts, links by where they lead. */
function filesIn(folder: string): Record<string, string> {
  if (!existsSync(folder)) return {};
  const files: Record<string, string> = {};
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  for (const entry of entries) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path);
    try {
      if (entry.isSymbolicLink()) files[name] = `-> ${readlinkSync(path)}`;
      else if (entry.isFile()) files[name] = readFileSync(path, "utf8");
    } catch {
      // A device is just about to change it.
    }
  }
  return files;
}

const linesIn = (...places: string[]) =>
  new Set(
    places.flatMap((place) => Object.values(filesIn(place))).flatMap((text) => text.split("\n")),
  );

/** Where whatever was written on a device can still be found. */
const placesOf = ({ folder, home }: Device) => [folder, join(home, "local-bridge/rollback")];

const leadsOut = ({ folder }: Device) =>
  Object.entries(filesIn(folder)).filter(([path, text]) => {
    if (!text.startsWith("-> ")) return false;
    const place = join(folder, path);
    return existsSync(place) && !`${realpathSync(place)}/`.startsWith(`${folder}/`);
  });

/** A file where a folder is wanted, or the other way round. */
function isInTheWay(device: Device, name: string): boolean {
  const status = (path: string) => lstatSync(join(device.folder, path), { throwIfNoEntry: false });
  if (status(name) && !status(name)?.isFile()) return true;
  for (let parent = dirname(name); parent !== "."; parent = dirname(parent)) {
    if (status(parent) && !status(parent)?.isDirectory()) return true;
  }
  return false;
}

/** What two people do with their folders, and what must be found again of it. */
class Trial {
  readonly #roll: (sides: number) => number;
  readonly #written = new Set<string>();
  /** Of whole folders that never were to go anywhere. */
  readonly #private = new Set<string>();
  /** What of that has come to the other device. */
  readonly leaked: string[] = [];
  /** One is a part of the first device's folder, the second device's lies on the other one. */
  readonly #disks: [DiskForTests, place: string][];

  constructor(roll: (sides: number) => number, disks: [DiskForTests, place: string][]) {
    this.#roll = roll;
    this.#disks = disks;
  }

  async step(step: number): Promise<void> {
    const device = [all.one, all.two][this.#roll(2)]!;
    const event = this.#roll(18);
    if (event < 8) this.#change(device, step);
    else if (event < 11) await device.sync().catch(() => {});
    else if (event === 11) await this.#restart(device);
    else if (event === 12) {
      await all.cloud.service.leave();
      await device.sync().catch(() => {});
      await all.cloud.service.back();
    } else if (event === 13) await this.#replaceFolder(device, step);
    else if (event < 16) await this.#moveDisk();
    else this.#link(device);
    this.#lookForPrivate();
  }

  #change(device: Device, step: number): void {
    if (!existsSync(device.folder)) return;
    const name = names[this.#roll(names.length)]!;
    const path = join(device.folder, name);
    if (isInTheWay(device, name)) return;
    const old = device.has(name) ? device.read(name) : undefined;
    const action = this.#roll(6);
    if (action === 0 && old !== undefined) {
      // A line goes only where somebody takes it out.
      for (const line of old.split("\n")) this.#written.delete(line);
      rmSync(path);
    } else if (action === 1 && old !== undefined) {
      const target = names[this.#roll(names.length)]!;
      if (device.has(target) || isInTheWay(device, target)) return;
      device.write(target, old);
      rmSync(path);
    } else {
      const line = `${device.name} ${step}`;
      this.#written.add(line);
      const lines = (old ?? "").split("\n");
      lines.splice(this.#roll(lines.length + 1), 0, line);
      device.write(name, lines.join("\n"));
    }
  }

  #link(device: Device): void {
    const [name, target] = Object.entries(links)[this.#roll(5)]!;
    const path = join(device.folder, name);
    const isFree = existsSync(dirname(path)) && !lstatSync(path, { throwIfNoEntry: false });
    if (isFree && !isInTheWay(device, name)) symlinkSync(target, path);
  }

  async #restart(device: Device): Promise<void> {
    const pass = device.bridge.sync.run(device.workspaceId).catch(() => {});
    await new Promise((resolve) => setTimeout(resolve, this.#roll(300)));
    await device.restart();
    await pass;
  }

  /** The user deletes the whole folder and makes it anew, and another one beside it. */
  async #replaceFolder(device: Device, step: number): Promise<void> {
    const { folder, bridge } = device;
    const isOnDisk = this.#disks.some(
      ([disk, place]) => disk.isConnected && place.startsWith(folder),
    );
    if (isOnDisk || !existsSync(folder)) return;
    const isOff = this.#roll(2) === 0;
    if (isOff) await bridge.close();
    const copy = `${folder}-copy`;
    cpSync(folder, copy, { recursive: true, verbatimSymlinks: true });
    rmSync(folder, { recursive: true });
    const line = `private ${step}`;
    this.#private.add(line);
    const isBeside = this.#roll(2) === 0;
    const other = isBeside ? `${folder}-${step}` : folder;
    mkdirSync(other);
    writeFileSync(join(other, "private.txt"), line);
    if (isOff) await device.restart();
    for (const one of [all.one, all.two]) await one.sync().catch(() => {});
    this.#lookForPrivate();
    rmSync(other, { recursive: true });
    // Some have a copy, and pick the folder again.
    const pick = () => device.bridge.mounts.mount(folder).workspaceId === device.workspaceId;
    if (this.#roll(2) === 0) {
      renameSync(copy, folder);
      if (pick()) return;
      // It had too little in common with the one that was shared.
      renameSync(folder, copy);
    }
    mkdirSync(folder);
    const kept = linesIn(...[all.one, all.two].flatMap(placesOf));
    for (const gone of linesIn(copy)) if (!kept.has(gone)) this.#written.delete(gone);
    rmSync(copy, { recursive: true });
    if (!pick()) throw new Error("The folder has become another one.");
  }

  #lookForPrivate(): void {
    const seen = [all.one, all.two].flatMap(({ folder }) => [...linesIn(folder)]);
    for (const line of this.#private) {
      if (seen.filter((one) => one === line).length > 1) this.leaked.push(line);
    }
  }

  async #moveDisk(): Promise<void> {
    const [disk, place] = this.#disks[this.#roll(2)] ?? [];
    if (!disk || !place) return;
    if (disk.isConnected) disk.disconnect();
    else disk.connect(place);
    if (this.#roll(2) === 0) for (const { bridge } of [all.one, all.two]) bridge.lookForFolders();
  }

  /** Settles whatever stands in the way, until both folders are the same. Gives the lines that are nowhere any more. */
  async settle(): Promise<string[]> {
    const devices = [all.one, all.two];
    const below = this.#disks.flatMap(([disk, place]) => {
      disk.disconnect();
      const lines = linesIn(place);
      disk.connect(place);
      return [...lines];
    });
    for (const { bridge } of devices) {
      await bridge.mounts.look();
    }
    for (let round = 0; round < 30; round += 1) {
      let isQuiet = true;
      for (const device of devices) {
        try {
          await device.sync();
        } catch (error) {
          isQuiet = false;
          await this.#help(device, error);
        }
      }
      const [one, two] = devices.map(({ folder }) => filesIn(folder));
      if (isQuiet && isDeepStrictEqual(one, two)) break;
    }
    const kept = linesIn(...devices.flatMap(placesOf));
    return [...this.#written].filter((line) => !kept.has(line) && !below.includes(line));
  }

  /** As the user does who reads what is in the way. */
  async #help(device: Device, error: unknown): Promise<void> {
    const { bridge, workspaceId, folder } = device;
    const code = error instanceof BridgeError ? error.code : undefined;
    // A line that was cut off tells it only to whoever uses it next.
    if (code === "workspace_unreachable") return;
    if (code === "external_symlink_requires_selection") {
      for (const name of Object.keys(links)) rmSync(join(folder, name), { force: true });
    } else if (code === "sync_conflict") {
      const files = bridge.sync.status(workspaceId).conflicts ?? [];
      const choice = this.#roll(2) === 0 ? "local" : "cloud";
      await bridge.sync.review(workspaceId, files, choice).catch(() => {});
    } else throw error;
  }
}

const isNew = process.env.ZUNDRA_NEW_SEEDS === "1";
const seeds = isNew ? Array.from({ length: 20 }, () => randomInt(0x7fff_ffff)) : [1, 2, 3, 4];

test.each(seeds)(
  "whatever happens to both folders and their disks, in the end they are equal and no line is lost (%i)",
  { timeout: 200_000 },
  async (seed) => {
    const roll = dice(seed);
    const disks = [join(all.one.folder, "c"), dirname(all.two.folder)].flatMap((place, index) => {
      const disk = makeDisk(join(all.root, `disk-${index}`));
      disk?.connect(place);
      return disk ? [[disk, place] as [DiskForTests, string]] : [];
    });
    all.one.write("a.txt", "1\n2\n3\n4\n5\n");
    await all.share();
    const trial = new Trial(roll, disks);
    for (let step = 0; step < 40; step += 1) await trial.step(step);
    expect(await trial.settle()).toEqual([]);
    expect(trial.leaked).toEqual([]);
    expect(filesIn(all.one.folder)).toEqual(filesIn(all.two.folder));
    expect([all.one, all.two].flatMap(leadsOut)).toEqual([]);
  },
);
