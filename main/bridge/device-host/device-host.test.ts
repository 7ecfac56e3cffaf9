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
import { createServer } from "node:http";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { removeChatFolders } from "../turns/chat-folders.ts";
import { DeviceHost } from "./device-host.ts";
import { canonicalHostPath, expandHome, isHardBlockedHostPath } from "./host-paths.ts";

let folder: string;
let home: string;
let host: DeviceHost;
let ports: number[];
let problems: unknown[];
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "host-")));
  ports = [];
  problems = [];
  home = mkdtempSync(join(tmpdir(), "program-"));
  host = new DeviceHost({
    home,
    uid: "ada",
    previewPorts: () => ports,
    onProblem: (error) => problems.push(error),
  });
});

afterEach(() => {
  for (const path of [folder, home]) rmSync(path, { recursive: true });
});

const at = (name: string) => join(folder, name);
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8") : undefined);

const ask = (method: string, params: object, signal = new AbortController().signal) => {
  const request = { method, params, chatId: "chat", turnId: "turn" } as BridgeRequest;
  return host.request(request, signal) as Promise<Record<string, unknown>>;
};
const call = (name: string, given: object, signal?: AbortSignal) =>
  ask("bridge.device.call", { name, arguments: given }, signal);
const write = (name: string, text: string) => call("device_fs_write", { path: at(name), text });
const move = (from: string, to: string, overwrite = false) =>
  call("device_fs_move", { fromPath: at(from), toPath: at(to), overwrite });
const remove = (name: string) => call("device_fs_remove", { path: at(name) });
const rollBack = (mode?: string, skipPaths?: string[]) =>
  ask("bridge.device.rollback", { turnIds: ["turn"], mode, skipPaths });

const large = "x".repeat(5 * 1024 * 1024);

test.each<[what: string, changes: () => Promise<unknown>]>([
  ["a new file", () => write("new", "1")],
  [
    "a file that was edited and moved",
    async () => {
      await write("a", "1");
      await move("a", "deep/b");
    },
  ],
  [
    "one that was edited, moved and edited again",
    async () => {
      await write("a", "1");
      await move("a", "c");
      await write("c", "2");
    },
  ],
  [
    "a chain of moves into each other's places",
    async () => {
      await write("b", "1");
      await move("b", "c");
      await move("a", "b");
      await write("b", "2");
    },
  ],
  [
    "a file that was edited, moved and moved back",
    async () => {
      await write("a", "1");
      await move("a", "c");
      await move("c", "a");
    },
  ],
  ["a file that was replaced by a move", () => move("a", "b", true)],
  [
    "an edited file in a folder that was moved",
    async () => {
      await write("folder/in", "1");
      await move("folder", "other");
    },
  ],
  ["a removed file", () => remove("a")],
])("%s is as it was before", async (_what, changes) => {
  mkdirSync(at("folder"));
  for (const name of ["a", "b", "folder/in"]) writeFileSync(at(name), name);
  await changes();

  expect(await rollBack("plan")).toMatchObject({ status: "ok", conflictCount: 0 });
  expect(await rollBack()).toMatchObject({ status: "ok" });
  const names = ["a", "b", "c", "new", "deep/b", "folder/in"];
  expect(names.map(read)).toEqual(["a", "b", undefined, undefined, undefined, "folder/in"]);
});

test("what the user has changed since stays, unless they want it otherwise", async () => {
  writeFileSync(at("a"), "a");
  await write("a", "1");
  await write("b", "1");
  writeFileSync(at("a"), "mine");

  const conflicts = [{ path: at("a"), kind: "modified_by_user" }];
  expect(await rollBack()).toMatchObject({ status: "conflict", restoredFilesCount: 0, conflicts });
  expect([read("a"), read("b")]).toEqual(["mine", "1"]);
  expect(await rollBack("apply", [at("a")])).toMatchObject({ status: "ok" });
  expect([read("a"), read("b")]).toEqual(["mine", undefined]);
});

test("files of any size come back, and go with the chat", async () => {
  const other = "y".repeat(5 * 1024 * 1024);
  for (const name of ["written", "replaced", "removed"]) writeFileSync(at(name), large + name);
  writeFileSync(at("draft"), other);
  await write("written", "1");
  await move("draft", "replaced", true);
  expect(await remove("removed")).toMatchObject({ restorable: true });
  expect(await rollBack()).toMatchObject({ status: "ok", restoredFilesCount: 4 });
  for (const name of ["written", "replaced", "removed"]) expect(read(name)).toBe(large + name);
  expect(read("draft")).toBe(other);

  // Each of several equal ones, too.
  for (const name of ["one", "two"]) writeFileSync(at(name), large);
  await remove("one");
  await move("two", "one");
  await remove("one");
  expect(await rollBack()).toMatchObject({ restoredFilesCount: 3 });
  expect([read("one"), read("two")]).toEqual([large, large]);

  await remove("removed");
  await removeChatFolders({ home, uid: "ada" }, "chat");
  expect(await rollBack()).toMatchObject({ restoredFilesCount: 0 });
});

test("a journal that can't be read is kept aside", async () => {
  await write("a", "1");
  const owner = join(home, "device-host", readdirSync(join(home, "device-host"))[0]!);
  const journals = join(owner, "journals");
  writeFileSync(join(journals, readdirSync(journals)[0]!), "{");
  await write("b", "1");
  expect(problems).toHaveLength(1);
  expect(readdirSync(journals)).toHaveLength(2);
});

const isBlocked = (path: string) =>
  isHardBlockedHostPath(`/home/ada/${path}`, "/home/ada", "/home/ada/own");

test("links and new names lead to nothing that holds keys, and the program's own folder is closed", () => {
  expect([expandHome("~"), expandHome(" ~/a "), expandHome("a")]).toEqual([
    homedir(),
    join(homedir(), "a"),
    join(homedir(), "a"),
  ]);
  mkdirSync(at(".ssh"));
  symlinkSync(at(".ssh"), at("way"));
  for (const path of [at(".ssh/id_rsa"), at("way"), at("way/new"), "/proc/self/environ"]) {
    expect(() => canonicalHostPath(path)).toThrow("scope");
  }
  const blocked = ["own/preferences.json", ".config/google-chrome/Default", ".mozilla/x"];
  const free = ["own/cloud-device-workspaces/a/b", ".config/knowledge", "work/chrome"];
  expect(blocked.filter((path) => !isBlocked(path))).toEqual([]);
  expect(free.filter(isBlocked)).toEqual([]);
});

test("lists at most 500 entries, and says what isn't for it", async () => {
  mkdirSync(at("many"));
  for (let count = 0; count < 500; count += 1) writeFileSync(at(`many/${count}`), "");
  writeFileSync(at("bytes"), Buffer.from([1, 0, 2]));
  const { items, truncated } = await call("device_fs_list", { path: folder, recursive: true });
  expect([(items as unknown[]).length, truncated]).toEqual([500, true]);
  expect(await call("device_fs_read", { path: at("bytes"), offset: 1 })).toMatchObject({
    binary: true,
    bytesRead: 2,
  });
  await expect(call("device_fs_list", { path: at("bytes") })).rejects.toThrow("unavailable");
  await expect(remove("many")).rejects.toThrow("unavailable");
  await expect(move("bytes", "many")).rejects.toThrow("conflict");
  const range = { path: at("bytes"), offset: 0, length: 3 };
  const { version } = await ask("bridge.device.read-range", range);
  writeFileSync(at("bytes"), "other");
  const stale = ask("bridge.device.read-range", { ...range, version });
  await expect(stale).rejects.toThrow("conflict");
});

test("a program runs without a shell and without our keys, and ends when nobody wants it any more", async () => {
  vi.stubEnv("GEMINI_API_KEY", "key");
  onTestFinished(() => void vi.unstubAllEnvs());
  const script = `console.log(process.env.GEMINI_API_KEY, "AIza${"a".repeat(30)}");console.log("$HOME")`;
  const argv = [process.execPath, "-e", script];
  const { output, exitCode } = await call("device_exec", { argv, cwd: folder });
  expect([output, exitCode]).toEqual(["[sensitive output redacted]\n$HOME\n", 0]);
  await expect(call("device_exec", { argv: ["no-such-program"] })).rejects.toThrow("unavailable");

  const cancelled = new AbortController();
  const running = call("device_exec", { argv: ["sleep", "60"] }, cancelled.signal);
  cancelled.abort();
  expect(await running).toMatchObject({ exitCode: null });
});

test("reads previews that run here, and follows them nowhere", async () => {
  const server = createServer((request, response) => {
    const status = request.url === "/away" ? 302 : request.url === "/" ? 200 : 404;
    response.writeHead(status, { location: "http://127.0.0.1:1/" }).end("page");
  });
  const port = await listenOnLoopback(server);
  onTestFinished(() => closeServer(server));
  const get = (path: string) => ask("bridge.preview.device-read", { port, path });
  await expect(get("/")).rejects.toThrow("unavailable");
  ports = [port];
  expect(await get("/")).toMatchObject({ status: 200, data: "cGFnZQ==" });
  expect(await get("/none")).toMatchObject({ status: 404 });
  await expect(get("/away")).rejects.toThrow("scope");
  await expect(get("//other/")).rejects.toThrow("scope");
});

test("a change that was called off while it waited for its turn isn't made", async () => {
  const end = new AbortController();
  const path = at("late");
  const first = write("first", large);
  const late = call("device_fs_write", { path, text: "1" }, end.signal);
  end.abort(new Error("Taken back"));
  await expect(late).rejects.toThrow("Taken back");
  await first;
  expect([read("first"), read("late")]).toEqual([large, undefined]);
});

test("what was written down, but never happened, is no conflict", async () => {
  for (const name of ["draft", "thesis"]) writeFileSync(at(name), name);
  mkdirSync(at("full/in"), { recursive: true });
  // To put a file in the place of a folder fails once it is written down.
  await expect(move("draft", "full", true)).rejects.toThrow("EISDIR");
  expect(await rollBack("force")).toMatchObject({ status: "ok", restoredFilesCount: 0 });
  expect([read("draft"), read("thesis")]).toEqual(["draft", "thesis"]);
});

test("what can't be written down isn't changed", async () => {
  await write("a", "1");
  const owner = join(home, "device-host", readdirSync(join(home, "device-host"))[0]!);
  rmSync(join(owner, "journals"), { recursive: true });
  writeFileSync(join(owner, "journals"), "in the way");
  await expect(write("a", "2")).rejects.toThrow("journals");
  await expect(remove("a")).rejects.toThrow("journals");
  writeFileSync(at("draft"), "draft");
  await expect(move("draft", "a", true)).rejects.toThrow("journals");
  expect([read("a"), read("draft")]).toEqual(["1", "draft"]);
});
