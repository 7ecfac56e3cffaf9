import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Device } from "./device-for-tests.ts";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();

const proposals = () => all.cloud.service.heard("POST /v1/workspaces/:workspace/manifest").length;

/** Devices also look by themselves, so either may come first. */
async function inTurn({ one, two } = all): Promise<[first: Device, second: Device]> {
  return one.sync().then(
    () => [one, two],
    () => [two, one],
  );
}

const commit = (device: Device, name: string) => {
  device.write(name, name);
  device.git("add", "-A");
  device.git("commit", "-qm", name);
};

const listed = ({ folder }: Device) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .map((entry) => `${entry.name} ${entry.isFile()} ${entry.isSymbolicLink()}`)
    .toSorted();

test("what changes on one device changes on the other, and then both are quiet", async () => {
  const { one, two } = all;
  one.write("notes/today.txt", "one\ntwo\nthree\n");
  one.write(".env", "KEY=secret");
  one.write("film.bin", Buffer.alloc(9_000_000, "film"));
  mkdirSync(join(one.folder, "empty"));
  symlinkSync("notes/today.txt", join(one.folder, "link"));
  await all.share();
  expect(two.read("link")).toBe("one\ntwo\nthree\n");
  expect(two.read(".env")).toBe("KEY=secret");
  expect(two.read("film.bin").length).toBe(9_000_000);
  expect(two.has("empty")).toBe(true);

  one.write("notes/today.txt", "ONE\ntwo\nthree\n");
  two.write("notes/today.txt", "one\ntwo\nthree\nfour\n");
  two.write("new.txt", "new");
  rmSync(join(one.folder, "empty"), { recursive: true });
  for (const device of [one, two, one, two]) await device.sync();
  for (const device of [one, two]) {
    expect(device.read("notes/today.txt")).toBe("ONE\ntwo\nthree\nfour\n");
    expect(device.read("new.txt")).toBe("new");
    expect(device.has("empty")).toBe(false);
  }
  const before = proposals();
  for (const device of [one, two, one, two]) await device.sync();
  expect(proposals()).toBe(before);
});

test("a file, a link and a folder take each other's place", async () => {
  const { one, two } = all;
  const kinds: Record<string, (name: string) => void> = {
    file: (name) => one.write(name, name),
    link: (name) => symlinkSync("file-link", join(one.folder, name)),
    empty: (name) => mkdirSync(join(one.folder, name)),
    folder: (name) => one.write(`${name}/${name}`, name),
  };
  const names = Object.keys(kinds);
  const pairs = names.flatMap((from) => names.map((to) => [from, to] as const));
  for (const [from, to] of pairs) kinds[from]!(`${from}-${to}`);
  await all.share();
  for (const [from, to] of pairs) {
    rmSync(join(one.folder, `${from}-${to}`), { recursive: true });
    kinds[to]!(`${from}-${to}`);
  }
  for (const device of [one, two]) await device.sync();
  expect(listed(two)).toEqual(listed(one));
});

test("logs of which each takes the name of the next arrive in one pass", async () => {
  const { one, two } = all;
  const logs = Array.from({ length: 40 }, (_, day) => `log.${day}`);
  for (const log of logs) one.write(log, log);
  await all.share();
  for (const [day, log] of logs.entries()) one.write(log, logs[day - 1] ?? "today");
  await one.sync();
  await two.sync();
  expect(logs.map((log) => two.read(log))).toEqual(["today", ...logs.slice(0, -1)]);
});

test("what both have changed is shown, stays as it is, and is settled by a choice", async () => {
  for (const name of ["a.txt", "b.txt"]) all.one.write(name, "start");
  await all.share();
  for (const device of [all.one, all.two]) {
    for (const name of ["a.txt", "b.txt"]) device.write(name, `from ${device.name}`);
  }
  const [first, second] = await inTurn();
  const [theirs, mine] = [first, second].map(({ name }) => `from ${name}`);
  await expect(second.sync()).rejects.toThrow("sync_conflict");
  const files = second.conflicts.at(-1)?.files ?? [];
  expect(files.map(({ path }) => path)).toEqual(["a.txt", "b.txt"]);
  expect([first.read("a.txt"), second.read("a.txt")]).toEqual([theirs, mine]);

  const [a, b] = files;
  const { workspaceId, bridge } = second;
  const review = (file: object, choice: "local" | "cloud") =>
    bridge.sync.review(workspaceId, [{ ...a!, ...file }], choice);
  await expect(review({ diskHash: null }, "local")).rejects.toThrow("conflict");
  await expect(review(a!, "local")).rejects.toThrow("sync_conflict");
  await review(b!, "cloud");
  await first.sync();
  for (const device of [first, second]) {
    expect([device.read("a.txt"), device.read("b.txt")]).toEqual([mine, theirs]);
  }
  const kept = join(second.home, "local-bridge/rollback");
  const copies = readdirSync(kept, { recursive: true, encoding: "utf8" });
  const texts = copies.filter((name) => name.endsWith("before"));
  expect(texts.map((name) => readFileSync(join(kept, name), "utf8"))).toContain(mine);
});

test(
  "a commit on one device brings the other one's branch along",
  { timeout: 90_000 },
  async () => {
    const { one, two } = all;
    one.git("init", "-q", "-b", "main");
    commit(one, "first");
    await all.share();
    expect(two.git("status", "--porcelain")).toBe("");
    expect(two.git("rev-parse", "main")).toBe(one.git("rev-parse", "main"));

    one.write("first", "for the next commit");
    one.git("add", "first");
    one.write("first", "first");
    commit(two, "second");
    for (const device of [two, one]) await device.sync();
    expect(one.git("log", "--format=%s")).toBe("second\nfirst");
    expect(one.git("show", ":first")).toBe("for the next commit");
    one.git("reset", "-q");
    expect(one.git("status", "--porcelain")).toBe("");
    const before = proposals();
    for (const device of [one, two]) await device.sync();
    expect(proposals()).toBe(before);

    commit(one, "here");
    commit(two, "there");
    const [first, second] = await inTurn();
    await expect(second.sync()).rejects.toThrow("git_sync_conflict");
    // The user has all that it takes to put both together.
    second.git("merge", "-q", "-m", "both", "zundra/main");
    for (const device of [second, first]) await device.sync();
    expect(one.git("rev-parse", "main")).toBe(two.git("rev-parse", "main"));
    expect([one.has("there"), two.has("here")]).toEqual([true, true]);
  },
);
