import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { run as runProgram } from "@zundra/system/run";
import type { SystemCommand } from "@zundra/system/system-command";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { win32CliOwnsSocket, win32DirectWorker, win32ProcessIdentity } from "./win32-processes.ts";

const rootIdentity = "638000000000000000|C:\\agy.exe";
const workerIdentity = "638000000000000001|C:\\agy.exe";

let folder: string;
let engine: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  engine = join(folder, "agy");
  writeFileSync(engine, "");
  writeFileSync(join(folder, "other"), "");
  symlinkSync(engine, join(folder, "link"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const owner = (alive = () => true) => ({ pid: 7, identity: rootIdentity, alive });

/** Answers questions about process 7, its `children` and process 8. */
function computerWith(children: unknown): SystemCommand {
  return (_file, args) => {
    const script = args.at(-1) ?? "";
    if (script.includes("ParentProcessId = 7")) {
      return { status: 0, output: children === undefined ? "" : JSON.stringify(children) };
    }
    return { status: 0, output: script.includes("-Id 7;") ? rootIdentity : workerIdentity };
  };
}

const worker = (name = "agy", options = "acp --worker --x") => ({
  pid: 8,
  exe: join(folder, name),
  cmd: `"agy.exe" ${options}`,
});

test("the engine's one session worker is found, also through another name of its program", () => {
  const found = win32DirectWorker(owner(), engine, computerWith(worker("link")));
  expect(found).toMatchObject({ pid: 8, identity: workerIdentity });
  expect(found.alive()).toBe(true);
});

test.each<[string, () => unknown]>([
  ["none", () => undefined],
  ["two", () => [worker(), worker()]],
  ["another program", () => [worker("other")]],
  ["a program that has gone", () => [worker("gone")]],
  ["the engine for something else", () => [worker("agy", "acp"), { pid: 9, exe: null, cmd: null }]],
])("%s among the children is no worker", (_name, children) => {
  expect(() => win32DirectWorker(owner(), engine, computerWith(children()))).toThrow(
    "Zundra could not verify a unique ACP session worker.",
  );
});

test("an engine whose id now belongs to another process is lost", () => {
  const root = { ...owner(), identity: "1|C:\\agy.exe" };
  expect(() => win32DirectWorker(root, engine, computerWith([]))).toThrow(
    "Zundra lost its owning ACP process.",
  );
});

test("only a whole process id is asked about", () => {
  const run = vi.fn<SystemCommand>(() => ({ status: 0, output: "\uFEFF1|a\r\n" }));
  expect([0, 1.5, 3].map((pid) => win32ProcessIdentity(pid, run))).toEqual(["", "", "1|a"]);
});

test.each<[string, boolean, { code: number; output: string }]>([
  ["its owner", true, { code: 0, output: `\uFEFF${rootIdentity}\r\n` }],
  ["a later process with its id", false, { code: 0, output: workerIdentity }],
  ["another process", false, { code: 2, output: "" }],
])("a connection of %s counts as the owner's: %s", async (_name, expected, { code, output }) => {
  const run = vi.fn<typeof runProgram>(async () => ({
    code,
    signal: null,
    stdout: Buffer.from(output),
    stderr: Buffer.alloc(0),
  }));
  const { signal } = new AbortController();
  expect(await win32CliOwnsSocket(50000, 4000, owner(), signal, run)).toBe(expected);
});

test("a connection that can't be looked up is nobody's", async () => {
  const run = vi.fn<typeof runProgram>(() => Promise.reject(new Error("No such command.")));
  const { signal } = new AbortController();
  expect(await win32CliOwnsSocket(50000, 4000, owner(), signal, run)).toBe(false);
  expect(await win32CliOwnsSocket(50000, 4000, owner(), AbortSignal.abort(), run)).toBe(false);
  expect(run).toHaveBeenCalledOnce();
});
