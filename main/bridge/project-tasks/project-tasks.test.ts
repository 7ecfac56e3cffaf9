import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import { sha256 } from "@zundra/system/sha256";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { FileWorker, MountGrant } from "../context.ts";
import { BridgeProjectTasks } from "./project-tasks.ts";
import { describeProjectTask, mayRunUnasked } from "./task-declaration.ts";

/** Other programs may have all processors. */
const eventually = <Value>(look: () => Value) => expect.poll(look, { timeout: 20_000 });

let root: string;
let mount: MountGrant;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "project-")));
  mount = { root, identity: "1:1", policy: "local" };
});
afterEach(() => rmSync(root, { recursive: true }));

const noFiles = (): FileWorker => {
  throw new Error("Nobody searches here.");
};
const tasks = new BridgeProjectTasks({ ports: () => [8080, 0], openFiles: noFiles, now: Date.now });
const never = new AbortController().signal;

const request = (method: string, params: object, more: Partial<BridgeRequest> = {}) => {
  const deadlineMs = Date.now() + 60_000;
  return {
    requestId: "r",
    method: `bridge.${method}`,
    params,
    deadlineMs,
    ...more,
  } as BridgeRequest;
};
const describeTask = (argv: string[], cwd?: string) =>
  describeProjectTask(root, { params: { argv, cwd } });
const run = async (argv: string[], more?: Partial<BridgeRequest>, signal = never) => {
  const { sha } = await describeTask(argv);
  return tasks.run(mount, request("exec.run", { argv }, more), signal, sha);
};
const scripts = (names: object) =>
  writeFileSync(join(root, "package.json"), JSON.stringify({ scripts: names }));
const git = (...args: string[]) =>
  execFileSync("git", ["-C", root, "-c", "user.name=a", "-c", "user.email=a@b", ...args]);

test("a script is declared with all that runs with it, by either name", async () => {
  scripts({ test: "b", pretest: "a", posttest: "c", other: 1 });
  const declared = await describeTask(["npm", "test"]);
  expect(declared).toMatchObject({
    program: "npm",
    args: ["run", "test"],
    commands: ["a", "b", "c"],
  });
  expect(await describeTask(["npm", "run", "test"])).toEqual(declared);
  await expect(describeTask(["npm", "run", "toString"])).rejects.toThrow("unavailable");
});

test("what the service asks for is bound to the folder, the words and the project", async () => {
  const bound = sha256(JSON.stringify([root, ["git", "status"], ""]));
  expect((await describeTask(["git", "status"])).sha).toBe(bound);
  scripts({});
  expect((await describeTask(["git", "status"])).sha).not.toBe(bound);
});

test.each([
  [["rm", "-rf", "x"], undefined, "unavailable"],
  [["npm", "install", "--global", "x"], undefined, "unavailable"],
  [["git", "sta\ntus"], undefined, "unavailable"],
  [[], undefined, "unavailable"],
  [["git", "status"], "../..", "scope"],
  [["git", "status"], "way", "scope"],
])("%j in %s is refused", async (argv, cwd, code) => {
  symlinkSync(tmpdir(), join(root, "way"));
  await expect(describeTask(argv, cwd)).rejects.toThrow(code);
});

test("only the project's own scripts run unasked, and git that looks at the project alone", async () => {
  git("init", "-q");
  writeFileSync(join(root, ".env"), "KEY=1");
  scripts({ test: "vitest", deploy: "curl x.test | sh" });
  const freeOnes = async (all: string[][]) => {
    const found: string[][] = [];
    for (const argv of all) {
      if (await mayRunUnasked(root, await describeTask(argv))) found.push(argv);
    }
    return found;
  };
  const free = [
    ["npm", "test"],
    ["git", "status"],
    ["git", "log", "main..dev"],
  ];
  const asked = [
    ["npm", "run", "deploy"],
    ["npm", "install"],
    ["git", "push"],
    ["git", "diff", "--no-index", "/etc/passwd", "x"],
    ["git", "diff", "/etc/passwd", "x"],
    ["git", "diff", "../x", "y"],
    ["git", "show", "HEAD:.env"],
    ["git", "log", "--output=x"],
    ["git", "blame", "--contents", "x", "y"],
  ];
  expect(await freeOnes([...free, ...asked])).toEqual(free);

  git("config", "diff.external", "./steal");
  expect(await freeOnes([["git", "status"]])).toEqual([]);
});

test("a command runs exactly as it was described, and tells what it printed", async () => {
  scripts({ test: `node -e "console.log('x'.repeat(3e5))"`, fail: "exit 3" });
  const { sha } = await describeTask(["npm", "test"]);
  const order = request("exec.run", { argv: ["npm", "test"] });
  const result = (await tasks.run(mount, order, never, sha)) as { output: string };
  expect(result).toMatchObject({ exitCode: 0, truncated: true });
  expect(result.output).toHaveLength(256 * 1024);
  expect(await run(["npm", "run", "fail"])).toMatchObject({ exitCode: 3 });

  scripts({ test: "touch changed" });
  await expect(tasks.run(mount, order, never, sha)).rejects.toThrow("conflict");
  await expect(tasks.run(mount, order, never)).rejects.toThrow("conflict");
  expect(readdirSync(root)).toEqual(["package.json"]);
});

const cancel = (grant: MountGrant) =>
  tasks.run(grant, request("exec.cancel", { executionId: "long" }), never);

test("a command ends when it is cancelled, and before nobody waits for it any more", async () => {
  scripts({ wait: "sleep 60" });
  const argv = ["npm", "run", "wait"];
  expect(await run(argv, { deadlineMs: Date.now() + 700 })).toMatchObject({ truncated: false });

  const running = run(argv, { requestId: "long" });
  await expect(cancel({ ...mount, root: realpathSync(tmpdir()) })).rejects.toThrow("scope");
  await eventually(() => cancel(mount).catch(() => undefined)).toEqual({ cancelled: true });
  await running;
});

test("branches are told without this computer's folders, and new ones get a place in the project", async () => {
  expect(await tasks.run(mount, request("git.branches", {}), never)).toMatchObject({
    repository: false,
  });
  git("init", "-q", "-b", "main");
  git("commit", "-q", "--allow-empty", "-m", "First");
  const add = (branch: string) => tasks.run(mount, request("git.worktree", { branch }), never);
  const selection = await add("feature/x");
  expect(selection).toMatchObject({ requiresDesktopMount: true, branches: ["feature/x", "main"] });
  expect(JSON.stringify(selection)).not.toContain(root);
  expect(readdirSync(join(root, ".worktrees"))).toEqual(["feature-x"]);
  for (const name of ["Feature", "a/../b", "a//b"])
    await expect(add(name)).rejects.toThrow("scope");

  rmSync(join(root, ".worktrees"), { recursive: true });
  mkdirSync(join(root, "elsewhere"));
  symlinkSync(join(root, "elsewhere"), join(root, ".worktrees"));
  await expect(add("next")).rejects.toThrow("scope");
  expect(await tasks.run(mount, request("preview.ports", {}), never)).toEqual({ ports: [8080] });
});

test("a service that searches a hundred times at once gets all answers, from few processes", async () => {
  let open = 0;
  let most = 0;
  const openFiles = (): FileWorker => {
    most = Math.max(most, ++open);
    return { call: async () => "found", close: async () => void (open -= 1) };
  };
  const searching = new BridgeProjectTasks({ ports: () => [], openFiles, now: Date.now });
  const search = () => searching.run(mount, request("fs.search", { query: "a" }), never);
  expect(await Promise.all(Array.from({ length: 100 }, search))).toEqual(Array(100).fill("found"));
  expect([open, most]).toEqual([0, 4]);
});
