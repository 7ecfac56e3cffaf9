import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { Device } from "./device-for-tests.ts";
import { devicesForTests } from "./devices-for-tests.ts";
import { disksForTests } from "./disks-for-tests.ts";

const all = devicesForTests();
const makeDisk = disksForTests();
const names = Array.from({ length: 12 }, (_, index) => `file-${index}.txt`);

async function shareFiles(): Promise<void> {
  for (const name of names) all.one.write(name, `${name}\n`);
  await all.share();
}

const filesOf = ({ folder }: Device) =>
  readdirSync(folder, { recursive: true, encoding: "utf8" }).toSorted();

const lookAgain = async ({ bridge, workspaceId }: Device) => {
  await bridge.mounts.look();
  await expect.poll(() => bridge.sync.status(workspaceId).syncing).toBe(false);
};

/** Both devices have looked at everything. */
async function settle(): Promise<void> {
  for (const device of [all.one, all.two, all.one, all.two]) await device.sync().catch(() => {});
}

test("a new folder beside a deleted one is another folder, though the disk gives it the same number", async () => {
  await shareFiles();
  const { one, two } = all;
  await one.bridge.close();
  rmSync(one.folder, { recursive: true });
  const taxes = join(dirname(one.folder), "taxes");
  mkdirSync(taxes);
  writeFileSync(join(taxes, "private.txt"), "private");
  await one.restart();
  await settle();
  expect(filesOf(two)).toEqual(names.toSorted());
  expect(one.bridge.mounts.authorizedRoots).toEqual([]);
  expect(one.bridge.mounts.mount(taxes)).toMatchObject({ syncPolicy: "local" });
  await settle();
  expect(filesOf(two)).toEqual(names.toSorted());
});

test("in a folder that was made anew the sync rests, and once it is picked again nothing counts as deleted", async () => {
  await shareFiles();
  const { one, two } = all;
  rmSync(one.folder, { recursive: true });
  for (const name of names.slice(0, 8)) one.write(name, `${name}\n`);
  await settle();
  await lookAgain(one);
  expect(one.news).toContainEqual({ workspaceId: one.workspaceId, error: "mount_disconnected" });
  expect(filesOf(two)).toEqual(names.toSorted());

  one.write("new.txt", "new");
  expect(one.bridge.mounts.mount(one.folder)).toMatchObject({ workspaceId: one.workspaceId });
  await settle();
  for (const device of [one, two]) {
    expect(filesOf(device)).toEqual([...names, "new.txt"].toSorted());
  }
  // What is removed from now on goes on both.
  rmSync(join(one.folder, "new.txt"));
  await settle();
  expect(filesOf(two)).toEqual(names.toSorted());
});

test("files that are picked in the place of a shared folder, and have nothing to do with it, stay here", async () => {
  await shareFiles();
  const { one, two } = all;
  rmSync(one.folder, { recursive: true });
  one.write("diary.txt", "dear diary");
  const mount = one.bridge.mounts.mount(one.folder);
  expect(mount.syncPolicy).toBe("local");
  expect(mount.workspaceId).not.toBe(one.workspaceId);
  await settle();
  expect(filesOf(two)).toEqual(names.toSorted());
  await one.restart();
  await lookAgain(one);
  const { workspaceId } = one;
  expect(one.news).not.toContainEqual({ workspaceId, error: "mount_disconnected" });
});

test("most of a folder goes elsewhere only when the user has said that it is meant", async () => {
  await shareFiles();
  const { one, two } = all;
  for (const choice of ["cloud", "local"] as const) {
    for (const name of names.slice(1)) rmSync(join(one.folder, name));
    await expect(one.sync()).rejects.toThrow("sync_conflict");
    const { conflicts = [] } = one.bridge.sync.status(one.workspaceId);
    expect(conflicts.map(({ path }) => path)).toEqual(
      names.toSorted().filter((name) => name !== names[0]),
    );
    await settle();
    expect(filesOf(two)).toEqual(names.toSorted());
    await one.bridge.sync.review(one.workspaceId, conflicts, choice);
    await settle();
    const left = choice === "cloud" ? names : names.slice(0, 1);
    for (const device of [one, two]) expect(filesOf(device)).toEqual(left.toSorted());
  }
  // To move everything, or to keep it here, asks nothing.
  for (const name of names) one.write(name, `new ${name}`);
  await settle();
  mkdirSync(join(one.folder, "moved"));
  for (const name of names) renameSync(join(one.folder, name), join(one.folder, "moved", name));
  await one.sync();
  const moved = names.map((name) => join(one.folder, "moved", name));
  await one.bridge.cloudMode.keepFilesLocal(one.workspaceId, moved);
  await settle();
  expect(filesOf(two)).not.toContain(`moved/${names[1]}`);
});

test("what lies on a disk that isn't connected stays with the others, and what they change there comes with the disk", async () => {
  const { one, two } = all;
  const disk = makeDisk(join(all.root, "disk"));
  if (!disk) return;
  const place = join(one.folder, "recordings");
  disk.connect(place);
  for (const name of ["a", "b", "c"]) one.write(`recordings/${name}.wav`, name);
  one.write("notes.txt", "notes");
  await all.share();
  await one.bridge.close();
  disk.disconnect();
  await one.restart();
  one.write("notes.txt", "more notes");
  one.write("recordings/below.wav", "written while the disk was away");
  one.write("recordings/c.wav", "written anew");
  await settle();
  expect(two.read("notes.txt")).toBe("more notes");
  expect(two.read("recordings/a.wav")).toBe("a");
  rmSync(join(two.folder, "recordings/a.wav"));
  two.write("recordings/b.wav", "better");
  two.write("recordings/new.wav", "new");
  await settle();
  expect(readdirSync(place)).toEqual(["below.wav", "c.wav"]);

  disk.connect(place);
  one.bridge.lookForFolders();
  await settle();
  for (const device of [one, two]) {
    expect(filesOf(device)).toEqual([
      "notes.txt",
      "recordings",
      ...["b", "below", "c", "new"].map((name) => `recordings/${name}.wav`),
    ]);
    expect(device.read("recordings/b.wav")).toBe("better");
    expect(device.read("recordings/c.wav")).toBe("written anew");
  }

  // Another disk in the same place has lost nothing, either.
  const before = filesOf(two);
  disk.disconnect();
  makeDisk(join(all.root, "other-disk"))?.connect(place);
  await settle();
  for (const device of [one, two]) expect(filesOf(device)).toEqual(before);
});

test("a shared folder whose disk comes late is synced from that moment on", async () => {
  const { one, two } = all;
  const disk = makeDisk(join(all.root, "disk"));
  if (!disk) return;
  rmSync(one.folder, { recursive: true });
  disk.connect(one.folder);
  await shareFiles();
  await one.bridge.close();
  disk.disconnect();
  await one.restart();
  await settle();
  expect(filesOf(two)).toEqual(names.toSorted());
  disk.connect(one.folder);
  one.write("late.txt", "late");
  await all.cloud.clock.pass(60_000);
  await expect.poll(() => two.has("late.txt"), { timeout: 10_000 }).toBe(true);
});

test("where a disk doesn't tell its folders from others, what they hold does", async () => {
  const { one, two } = all;
  const disk = makeDisk(join(all.root, "disk"), "ramfs");
  if (!disk) return;
  rmSync(one.folder, { recursive: true });
  disk.connect(one.folder);
  await shareFiles();
  await one.restart();
  one.write("more.txt", "more");
  await settle();
  expect(two.read("more.txt")).toBe("more");

  await one.bridge.close();
  for (const name of readdirSync(one.folder)) rmSync(join(one.folder, name));
  one.write("private.txt", "private");
  await one.restart();
  await settle();
  expect(one.bridge.mounts.authorizedRoots).toEqual([]);
  expect(filesOf(two)).toEqual([...names, "more.txt"].toSorted());
});

test("links lead out of the folder neither by themselves nor together", async () => {
  const { one, two } = all;
  one.write("a/b/file", "file");
  one.write("Versions/A/Headers/x.h", "x");
  symlinkSync("A", join(one.folder, "Versions/Current"));
  symlinkSync("Versions/Current/Headers", join(one.folder, "Headers"));
  await all.share();
  expect(two.read("Headers/x.h")).toBe("x");
  symlinkSync("..", join(one.folder, "a/b/up"));
  await one.sync();
  symlinkSync("a/b/up/../..", join(one.folder, "out"));
  await expect(one.sync()).rejects.toThrow("external_symlink_requires_selection");
});
