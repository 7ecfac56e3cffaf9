import { execFileSync } from "node:child_process";
import { readdirSync, rmSync, statSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();
const origin = "https://git.test/ada/garden.git";

const sql = (folder: string, text: string) =>
  execFileSync("sqlite3", [join(folder, "data.db"), text], { encoding: "utf8" }).trim();

/** The first device's folder is a project of the cloud that belongs to a repository. */
beforeEach(async () => {
  const { one, cloud } = all;
  one.git("init", "-q", "-b", "main");
  one.git("remote", "add", "origin", origin);
  one.write("beds.txt", "1\n2\n3\n");
  one.write("a-new-bed", "");
  one.write("photo.bin", "\n rose\n");
  symlinkSync("beds.txt", join(one.folder, "link"));
  one.git("add", "-A");
  one.git("commit", "-qm", "first");
  await one.share();
  const { workspaceId: defaultWorkspaceId } = one;
  const project = { id: "garden", name: "Garden", storageMode: "git", remoteUrl: origin } as const;
  cloud.ada.projects.add({ ...project, defaultWorkspaceId });
}, 30_000);

test("the user's own copy of a repository joins the project, and what was changed in both is there", async () => {
  const { one, two } = all;
  execFileSync("git", ["clone", "-q", one.folder, two.folder]);
  const { copies } = two.bridge;
  await expect(copies.linkGit("garden", two.folder)).rejects.toThrow("git_remote_mismatch");
  two.git("remote", "set-url", "origin", "git@git.test:ada/garden");
  one.write("beds.txt", "one\n2\n3\n");
  await one.sync();
  two.write("beds.txt", "1\n2\nthree\n");
  for (const name of ["a-new-bed", "photo.bin"]) rmSync(join(one.folder, name));
  await one.sync();
  two.workspaceId = (await copies.linkGit("garden", two.folder)).workspaceId;
  expect(readdirSync(two.folder)).toEqual([".git", "beds.txt", "link"]);
  for (const device of [two, one]) await device.sync();
  for (const device of [one, two]) expect(device.read("beds.txt")).toBe("one\n2\nthree\n");
  // Again, it only looks whether something is new.
  await copies.linkGit("garden", two.folder);
});

test("a folder of another past is never written over", async () => {
  const { two } = all;
  execFileSync("git", ["init", "-q", "-b", "main", two.folder]);
  two.git("remote", "add", "origin", origin);
  two.write("beds.txt", "mine");
  two.git("add", "-A");
  two.git("commit", "-qm", "mine");
  const linking = two.bridge.copies.linkGit("garden", two.folder);
  await expect(linking).rejects.toThrow("unrelated_folder_requires_new_clone");
  expect(two.read("beds.txt")).toBe("mine");
  expect(two.bridge.mounts.records).toEqual([]);
});

test("a new copy stands where the repository stands, or isn't there at all", async () => {
  const { one, two, cloud } = all;
  one.git("checkout", "-q", "--detach");
  await one.sync();
  cloud.service.strike({ name: "nonsense", at: "GET blob", times: 9 });
  await expect(two.checkOut(one.workspaceId)).rejects.toThrow("workspace_integrity");
  expect(readdirSync(dirname(two.folder))).toEqual([]);
  cloud.service.recover();
  await two.checkOut(one.workspaceId);
  expect(two.git("rev-parse", "HEAD")).toBe(one.git("rev-parse", "HEAD"));
  expect(two.git("branch", "--show-current")).toBe("");
  expect(two.git("remote", "get-url", "origin")).toBe("https://git.test/ada/garden");
  const taken = two.bridge.copies.checkout("ws_other", dirname(two.folder), "project");
  await expect(taken).rejects.toThrow("checkout_destination_exists");
});

test("of a copy that was cut off, nobody else can read anything, and the next start removes it", async () => {
  const { one, two, cloud } = all;
  one.write(".env", "KEY=secret");
  await one.sync();
  cloud.service.strike({ name: "slow", value: 60_000, at: "GET blob", times: 9 });
  const parent = dirname(two.folder);
  const copying = two.checkOut(one.workspaceId).catch(() => {});
  await expect.poll(() => readdirSync(parent)).toHaveLength(1);
  const [unfinished = ""] = readdirSync(parent);
  expect(statSync(join(parent, unfinished)).mode & 0o077).toBe(0);
  await two.restart();
  await copying;
  cloud.service.recover();
  await expect.poll(() => readdirSync(parent)).toEqual([]);
  await two.checkOut(one.workspaceId);
  expect(statSync(two.folder).mode).toBe(statSync(parent).mode);

  rmSync(two.folder, { recursive: true });
  await two.checkOut(one.workspaceId);
  expect(two.read(".env")).toBe("KEY=secret");
  await one.sync();
  expect(one.read(".env")).toBe("KEY=secret");
});

test("a database that a program has open travels whole, and is never replaced under it", async () => {
  const { one, two } = all;
  sql(one.folder, "create table t(v); insert into t values('one')");
  await one.sync();
  await two.checkOut(one.workspaceId);
  expect(sql(two.folder, "select v from t")).toBe("one");

  // Somebody works with it: its log lies beside it.
  two.write("data.db-wal", "");
  sql(one.folder, "update t set v = 'two'");
  await one.sync();
  await expect(two.sync()).rejects.toThrow("sync_conflict");
  expect(two.conflicts.at(-1)?.files).toMatchObject([{ path: "data.db" }]);
  execFileSync("rm", [join(two.folder, "data.db-wal")]);
  await two.sync();
  expect(sql(two.folder, "select v from t")).toBe("two");
});
