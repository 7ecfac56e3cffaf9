import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ManifestEntry } from "@zundra/protocol/manifest";
import { programFolder } from "@zundra/system/program-folder";
import { sha256 } from "@zundra/system/sha256";
import { expect, onTestFinished, test } from "vitest";
import type { MountGrant } from "../context.ts";
import { folderIdentity } from "./entry-status.ts";
import { BridgeFiles } from "./bridge-files.ts";
import { commitWith } from "./commit.ts";
import { backUpDatabase } from "./file-reads.ts";
import { inRoot } from "./mount-folders.ts";
import { type ApplyOrder, syncApply } from "./sync-apply.ts";

const MiB = 1024 * 1024;
const base64 = (text: string | Uint8Array) => Buffer.from(text).toString("base64");

/** A mounted folder, with room for backups beside it. */
function mounted(policy: MountGrant["policy"] = "local") {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-mount-")));
  const root = join(folder, "root");
  mkdirSync(root);
  const mount: MountGrant = { root, identity: folderIdentity(root), policy };
  const files = new BridgeFiles(mount);
  onTestFinished(async () => {
    await files.close();
    rmSync(folder, { recursive: true });
  });
  const put = (path: string, text: string | Uint8Array) => {
    mkdirSync(join(root, path, ".."), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  const textOf = (path: string) => readFileSync(join(root, path), "utf8");
  const call = async (operation: string, args?: Record<string, unknown>) =>
    (await files.call(operation, args)) as Record<string, unknown>;
  return { folder, root, mount, files, call, put, textOf, backup: join(folder, "backup") };
}

test("a file is read whole or in parts, and tells its hash while it is small", async () => {
  const { call, put } = mounted();
  put("a/b.txt", "hello");
  put("large", Buffer.alloc(5 * MiB, 1));
  const path = "a/b.txt";
  const whole = { data: base64("hello"), size: 5, mode: 0o644, sha256: sha256("hello") };
  expect(await call("read", { path })).toEqual(whole);
  expect(await call("read", { path, offset: 5 })).toEqual({ ...whole, data: "" });
  const large = await call("read", { path: "large" });
  expect(large).toMatchObject({ size: 5 * MiB });
  expect(Buffer.from(large.data as string, "base64")).toHaveLength(4 * MiB);
  expect(large).not.toHaveProperty("sha256");
});

test("parts of a file come from one state of it", async () => {
  const { call, put } = mounted();
  put("a", "hello");
  const first = await call("readRange", { path: "a", offset: 0, length: 2 });
  expect(first).toMatchObject({ offset: 0, size: 5, data: base64("he") });
  const next = { path: "a", offset: 2, length: 9, version: first.version };
  expect(await call("readRange", next)).toMatchObject({ data: base64("llo") });
  put("a", "hallo");
  await expect(call("readRange", next)).rejects.toThrow("conflict");
});

const refused: [operation: string, args: object, code: string][] = [
  ["read", { path: "../outside" }, "scope"],
  ["read", { path: "/etc/passwd" }, "scope"],
  ["read", { path: "a//b" }, "scope"],
  ["read", { path: "out/secret" }, "scope"],
  ["read", { path: "link" }, "scope"],
  ["read", { path: ".env" }, "scope"],
  ["read", { path: ".GIT/config" }, "scope"],
  ["read", { path: "file", offset: 6 }, "scope"],
  ["read", { path: "file", length: 0 }, "scope"],
  ["read", { path: 5 }, "scope"],
  ["read", { path: "gone" }, "missing"],
  ["read", { path: "folder" }, "scope"],
  ["readRange", { path: "folder", offset: 0, length: 1 }, "unhydrated_files"],
  ["readRange", { path: "file", offset: 9, length: 1 }, "conflict"],
  ["readRange", { path: "file", offset: 0, length: MiB + 1 }, "scope"],
  ["list", { directory: "out" }, "scope"],
  ["list", { directory: ".env/x" }, "scope"],
  ["write", { path: "out/new", expectedHash: null, data: "" }, "scope"],
  ["write", { path: ".git/hooks/a", expectedHash: null, data: "" }, "scope"],
  ["write", { path: "file", expectedHash: null, data: "" }, "conflict"],
  ["write", { path: "new", expectedHash: null, data: "YQ==\n" }, "scope"],
  ["write", { path: "new", data: "" }, "scope"],
  ["writeSymlink", { path: "new", target: "../root" }, "scope"],
  ["writeSymlink", { path: "file", target: "folder" }, "conflict"],
];

test("what leads out, names a secret or asks for something else is refused, and changes nothing", async () => {
  const { folder, root, call, put } = mounted();
  mkdirSync(join(folder, "outside"));
  writeFileSync(join(folder, "outside/secret"), "secret");
  symlinkSync(join(folder, "outside"), join(root, "out"));
  symlinkSync(join(folder, "outside/secret"), join(root, "link"));
  put("file", "hello");
  put(".env", "A=1");
  mkdirSync(join(root, "folder"));
  const before = new Set(readdirSync(folder, { recursive: true, encoding: "utf8" }));
  for (const [operation, args, code] of refused) {
    const answer = call(operation, { ...args });
    await expect(answer, `${operation} ${JSON.stringify(args)}`).rejects.toThrow(code);
  }
  expect(new Set(readdirSync(folder, { recursive: true, encoding: "utf8" }))).toEqual(before);
});

test("a write replaces only what its caller knows, and keeps a copy", async () => {
  const { root, call, put, textOf, backup } = mounted();
  put("a", "old");
  chmodSync(join(root, "a"), 0o750);
  const order = { path: "a", expectedHash: sha256("old"), data: base64("new"), backup };
  expect(await call("write", order)).toEqual({ sha256: sha256("new") });
  expect([textOf("a"), readFileSync(backup, "utf8")]).toEqual(["new", "old"]);
  expect(lstatSync(join(root, "a")).mode & 0o777).toBe(0o750);
  await expect(call("write", { ...order, backup: `${backup}2` })).rejects.toThrow("conflict");

  const removal = { path: "a", data: null };
  await expect(call("write", { ...removal, expectedHash: sha256("old") })).rejects.toThrow(
    "conflict",
  );
  const known = { expectedHash: sha256("new"), expectedMode: 0o750 };
  await expect(call("write", { ...removal, ...known, expectedMode: 0o700 })).rejects.toThrow(
    "conflict",
  );
  expect(await call("write", { ...removal, ...known })).toEqual({ sha256: null });
  expect(await call("write", { path: "x/y/z", expectedHash: null, data: "" })).toBeTruthy();
  expect(lstatSync(join(root, "x/y")).mode & 0o777).toBe(0o700);
  expect(readdirSync(root)).toEqual(["x"]);
});

test("only a cloud folder's own entries reach secrets, and none the inside of a repository", async () => {
  const { root, folder, mount, call, textOf, backup } = mounted("cloud");
  const staged = join(folder, "staged");
  writeFileSync(staged, "A=1");
  const commit = commitWith(programFolder);
  const apply = (order: Partial<ApplyOrder> & { path: string }) =>
    syncApply(commit, mount, { before: null, after: null, staged: null, backup, ...order });
  const common = { mode: 0o600, mtimeMs: 0 };
  const after = { ...common, relPath: ".env", tier: "A" as const, size: 3, sha256: sha256("A=1") };
  apply({ path: ".env", after, staged });
  expect(textOf(".env")).toBe("A=1");
  for (const path of [".git/hooks/x", "a/.GIT/config", "git~1/config"]) {
    expect(() => apply({ path, after, staged })).toThrow("scope");
  }
  const direct = { path: "b", stagedPath: staged, expectedSize: 3, expectedSha: sha256("A=1") };
  await expect(call("writeFromFile", direct)).rejects.toThrow("scope");

  const link = (target: string): ManifestEntry => ({
    ...common,
    relPath: "l",
    tier: "L",
    size: 0,
    target,
  });
  apply({ path: "l", after: link("a") });
  apply({ path: "l", before: link("a"), after: link("b") });
  expect(JSON.parse(readFileSync(backup, "utf8"))).toEqual({ tier: "L", target: "a" });
  const again = { path: "l", before: link("a"), backup: `${backup}2` };
  expect(() => apply(again)).toThrow("conflict");
  apply({ ...again, before: link("b") });
  expect(readdirSync(root)).toEqual([".env"]);
});

test("a database that somebody writes is copied with its latest changes", () => {
  const { root, folder, mount } = mounted("cloud");
  // A name that the tool could take for an option, and a folder with a quote.
  const name = "-cmd";
  const destination = join(folder, 'O\'Neil "copy"');
  const sql = "PRAGMA journal_mode=WAL; CREATE TABLE t(a); INSERT INTO t VALUES(7);";
  execFileSync("sqlite3", [`./${name}`, sql], { cwd: root });
  inRoot(mount, () => backUpDatabase(name, destination));
  expect(execFileSync("sqlite3", [destination, "SELECT a FROM t"]).toString()).toBe("7\n");
});

test("a list shows what is served: all of it, or one folder", async () => {
  const { root, call, put } = mounted();
  for (const path of ["a/b/c", "dist/x", ".env", ".git/config", "keys.pem/a"]) put(path, "");
  symlinkSync("a", join(root, "link"));
  const paths = async (args: object) =>
    ((await call("list", { ...args })) as unknown as { path: string }[]).map(({ path }) => path);
  expect(await paths({})).toEqual(["a", "dist"]);
  expect(await paths({ directory: "a" })).toEqual(["a/b"]);
  expect(await paths({ recursive: true })).toEqual(["a", "a/b", "a/b/c"]);
  const names = Array.from({ length: 2500 }, (_, index) => `many/${index}`);
  for (const path of names) put(path, "");
  expect(new Set(await paths({ directory: "many" }))).toEqual(new Set(names));
  const { entries } = await call("scanDetailed", { remember: true });
  expect(entries).toHaveLength(names.length + 3);
});

/** The process that stands in the folder. */
function workerIn(root: string): number {
  const found = readdirSync("/proc").find((id) => {
    try {
      return readlinkSync(`/proc/${id}/cwd`) === root;
    } catch {
      return false;
    }
  });
  return Number(found);
}

test.runIf(process.platform === "linux")(
  "a killed worker fails who waits for it, and the next call has a new one",
  async () => {
    const { root, files, call, put } = mounted();
    put("a", "hello");
    await call("list");
    const worker = workerIn(root);
    process.kill(worker, "SIGSTOP");
    const waiting = Promise.all([call("list"), call("list")]);
    process.kill(worker, "SIGKILL");
    await expect(waiting).rejects.toThrow("offline");
    expect(await call("read", { path: "a" })).toMatchObject({ size: 5 });
    await files.close();
    await expect(call("list")).rejects.toThrow("offline");
  },
);

test.runIf(process.platform === "linux")("a worker ends when nobody needs it", async () => {
  const { root, mount } = mounted();
  const files = new BridgeFiles(mount, 1);
  onTestFinished(() => files.close());
  await files.call("list");
  await expect.poll(() => workerIn(root)).toBeNaN();
  expect(await files.call("list")).toEqual([]);
});

test("a folder that took the place of the mounted one isn't served; its policy can change", async () => {
  const { root, mount, call, put } = mounted();
  put("a", "hello");
  mount.policy = "bridge-only";
  await expect(call("list")).rejects.toThrow("scope");
  expect(await call("read", { path: "a" })).toMatchObject({ size: 5 });
  renameSync(root, `${root}2`);
  mkdirSync(root);
  await expect(call("read", { path: "a" })).rejects.toThrow("scope");
  expect(existsSync(`${root}2/a`)).toBe(true);
});
