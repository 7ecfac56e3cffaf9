import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { execFileSync } from "node:child_process";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { testSettings } from "@zundra/protocol/settings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import { fetchWithTestBlobs } from "../../network/test-blobs.ts";
import type { ConflictNews } from "../context.ts";
import { LocalBridge } from "../local-bridge.ts";

const all = serviceForTests();

let root: string;
let workspaceId: string;
let conflicts: ConflictNews[];
let one: Device;
let two: Device;

interface Device {
  name: string;
  bridge: LocalBridge;
  folder: string;
}

function openDevice(name: string): LocalBridge {
  const home = join(root, `${name}-home`);
  mkdirSync(home, { recursive: true });
  return new LocalBridge({
    home,
    uid: "ada",
    origin: all.service.url,
    blobHostSuffix: testSettings.cloud.blobHostSuffix,
    appVersion: "1.0",
    ephemeral: false,
    token: async () => "ada",
    services: () => undefined,
    previewPorts: () => [],
    tell: () => {},
    tellConflicts: (news) => conflicts.push(news),
    workChanged: () => {},
    onProblem: (error) => console.error(error),
    clock: all.clock,
  });
}

beforeEach(async () => {
  vi.stubGlobal("fetch", fetchWithTestBlobs(fetch, all.service.blobs));
  root = realpathSync(mkdtempSync(join(tmpdir(), "two-devices-")));
  conflicts = [];
  const folder = join(root, "one", "project");
  mkdirSync(folder, { recursive: true });
  mkdirSync(join(root, "two"));
  one = { name: "one", bridge: openDevice("one"), folder };
  two = { name: "two", bridge: openDevice("two"), folder: join(root, "two", "project") };
});
afterEach(async () => {
  await Promise.all([one.bridge.close(), two.bridge.close()]);
  vi.unstubAllGlobals();
  rmSync(root, { recursive: true });
});

const write = ({ folder }: Device, name: string, content: string | Buffer) => {
  mkdirSync(dirname(join(folder, name)), { recursive: true });
  writeFileSync(join(folder, name), content);
};
const read = ({ folder }: Device, name: string) => readFileSync(join(folder, name), "utf8");
const has = ({ folder }: Device, name: string) => existsSync(join(folder, name));
const git = ({ folder }: Device, ...args: string[]) =>
  execFileSync("git", ["-c", "user.name=Ada", "-c", "user.email=ada@x.test", ...args], {
    cwd: folder,
    encoding: "utf8",
  }).trim();

/** A pass of its own: one that runs already may have looked at the folder before it changed. */
async function sync({ bridge }: Device): Promise<void> {
  const isBusy = () => bridge.sync.status(workspaceId).syncing;
  await expect.poll(isBusy, { timeout: 20_000 }).toBe(false);
  await bridge.sync.run(workspaceId);
}

/** The first device's folder goes to the cloud, and from there to the second device. */
async function share(): Promise<void> {
  const mount = one.bridge.mounts.mount(one.folder);
  ({ workspaceId } = mount);
  await one.bridge.sync.enableCloud(one.folder);
  await two.bridge.copies.checkout(workspaceId, join(root, "two"), "project");
}

const proposals = () => all.service.heard("POST /v1/workspaces/:workspace/manifest").length;

test("what changes on one device changes on the other, and then both are quiet", async () => {
  write(one, "notes/today.txt", "one\ntwo\nthree\n");
  write(one, ".env", "KEY=secret");
  write(one, "film.bin", Buffer.alloc(9_000_000, "film"));
  mkdirSync(join(one.folder, "empty"));
  symlinkSync("notes/today.txt", join(one.folder, "link"));
  await share();
  expect(read(two, "link")).toBe("one\ntwo\nthree\n");
  expect(read(two, ".env")).toBe("KEY=secret");
  expect(readFileSync(join(two.folder, "film.bin")).length).toBe(9_000_000);
  expect(has(two, "empty")).toBe(true);

  write(one, "notes/today.txt", "ONE\ntwo\nthree\n");
  write(two, "notes/today.txt", "one\ntwo\nthree\nfour\n");
  write(two, "new.txt", "new");
  rmSync(join(one.folder, "empty"), { recursive: true });
  for (const device of [one, two, one, two]) await sync(device);
  for (const device of [one, two]) {
    expect(read(device, "notes/today.txt")).toBe("ONE\ntwo\nthree\nfour\n");
    expect(read(device, "new.txt")).toBe("new");
    expect(has(device, "empty")).toBe(false);
  }
  const before = proposals();
  for (const device of [one, two, one, two]) await sync(device);
  expect(proposals()).toBe(before);
});

test("what both have changed is shown, stays as it is, and is settled by a choice", async () => {
  write(one, "a.txt", "start");
  write(one, "b.txt", "start");
  await share();
  for (const name of ["a.txt", "b.txt"]) {
    write(one, name, "from one");
    write(two, name, "from two");
  }
  // Devices also look by themselves, so either may come first.
  const [first, second, mine] = await sync(one).then(
    () => [one, two, "from two"] as const,
    () => [two, one, "from one"] as const,
  );
  const theirs = read(first, "a.txt");
  await expect(sync(second)).rejects.toThrow("sync_conflict");
  const files = conflicts.at(-1)?.files ?? [];
  expect(files.map(({ path }) => path)).toEqual(["a.txt", "b.txt"]);
  expect(read(second, "a.txt")).toBe(mine);

  const [a, b] = files;
  const { sync: folders } = second.bridge;
  await expect(folders.review(workspaceId, [{ ...a!, diskHash: null }], "local")).rejects.toThrow(
    "conflict",
  );
  await expect(folders.review(workspaceId, [a!], "local")).rejects.toThrow("sync_conflict");
  await folders.review(workspaceId, [b!], "cloud");
  await sync(first);
  for (const device of [one, two]) {
    expect([read(device, "a.txt"), read(device, "b.txt")]).toEqual([mine, theirs]);
  }
  const kept = join(dirname(second.folder), "..", `${second.name}-home/local-bridge/rollback`);
  const copies = readdirSync(kept, { recursive: true, encoding: "utf8" });
  const texts = copies.filter((name) => name.endsWith("before"));
  expect(texts.map((name) => readFileSync(join(kept, name), "utf8"))).toContain(mine);
});

test("a commit on one device brings the other one's branch along", async () => {
  const commit = (device: Device, name: string) => {
    write(device, name, name);
    git(device, "add", "-A");
    git(device, "commit", "-qm", name);
  };
  git(one, "init", "-q", "-b", "main");
  commit(one, "first");
  await share();
  expect(git(two, "status", "--porcelain")).toBe("");
  expect(git(two, "rev-parse", "main")).toBe(git(one, "rev-parse", "main"));

  commit(two, "second");
  for (const device of [two, one]) await sync(device);
  expect(git(one, "log", "--format=%s")).toBe("second\nfirst");
  expect(git(one, "status", "--porcelain")).toBe("");
  const before = proposals();
  for (const device of [one, two]) await sync(device);
  expect(proposals()).toBe(before);

  commit(one, "here");
  commit(two, "there");
  const [first, second] = await sync(one).then(
    () => [one, two] as const,
    () => [two, one] as const,
  );
  await expect(sync(second)).rejects.toThrow("git_sync_conflict");
  // The user has all that it takes to put both together.
  git(second, "merge", "-q", "-m", "both", "zundra/main");
  for (const device of [second, first]) await sync(device);
  expect(git(one, "rev-parse", "main")).toBe(git(two, "rev-parse", "main"));
  expect([has(one, "there"), has(two, "here")]).toEqual([true, true]);
});
