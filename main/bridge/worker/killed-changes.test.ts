import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";
import { sha256 } from "@zundra/system/sha256";
import { expect, onTestFinished, test } from "vitest";
import { folderIdentity } from "./entry-status.ts";
import type { WorkerCall } from "./bridge-files.ts";
import { removeLeftovers } from "./leftovers.ts";
import script from "./worker-process.ts?script";

/** Ends the worker before its nth step that changes anything. */
const killer = `
let left = Number(process.argv[1]);
const fs = process.getBuiltinModule("node:fs");
const programs = process.getBuiltinModule("node:child_process");
const steps = [
  [fs, "openSync writeSync fchmodSync fsyncSync renameSync linkSync unlinkSync mkdirSync"],
  [programs, "spawnSync"],
];
for (const [module, names] of steps) {
  for (const name of names.split(" ")) {
    const work = module[name];
    module[name] = (...args) => {
      if (left-- === 0) process.kill(process.pid, "SIGKILL");
      return work(...args);
    };
  }
}
process.once("message", (script) => (0, eval)(script));`;

const base64 = (text: string) => Buffer.from(text).toString("base64");
const changes = {
  replace: { old: "old", data: base64("new!"), expectedHash: sha256("old") },
  remove: { old: "old", data: null, expectedHash: sha256("old") },
  create: { old: undefined, data: base64("new!"), expectedHash: null },
};

const textsOf = (folder: string) =>
  new Map(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "utf8")]));

/** Does the change in a folder of its own until it is killed, and what follows at the next start. */
async function changeAndDie(
  { old, ...change }: (typeof changes)[keyof typeof changes],
  step: number,
) {
  const place = realpathSync(mkdtempSync(join(tmpdir(), "zundra-kills-")));
  onTestFinished(() => rmSync(place, { recursive: true }));
  const [root, backups] = [join(place, "root"), join(place, "backups")];
  for (const folder of [root, join(backups, "merge")]) mkdirSync(folder, { recursive: true });
  if (old !== undefined) writeFileSync(join(root, "file"), old);
  const mount = { root, identity: folderIdentity(root), policy: "local" as const };

  const worker = spawn(process.execPath, ["-e", killer, String(step), programFolder], {
    cwd: root,
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  const exit = once(worker, "exit");
  worker.on("message", () => worker.disconnect());
  worker.send(script);
  const args = { path: "file", ...change, backup: join(backups, "merge/1") };
  worker.send({ id: "1", method: "write", mount, args } satisfies WorkerCall);
  const [, signal] = (await exit) as [number | null, string | null];

  removeLeftovers(mount, { backups, before: Date.now() + 1000 });
  const files = textsOf(root);
  const now = files.get("file");
  files.delete("file");
  return {
    ended: signal === null,
    now,
    left: [...files.values()],
    copies: [...textsOf(join(backups, "merge")).values()],
  };
}

test.each([
  ["replace", 20],
  ["remove", 12],
  ["create", 9],
] as const)(
  "killed at any step, to %s a file has happened or not, and nothing is lost",
  async (kind, steps) => {
    const { old, data } = changes[kind];
    const wanted = data === null ? undefined : "new!";
    const deaths = Array.from({ length: steps }, (_, step) => changeAndDie(changes[kind], step));
    const results = await Promise.all(deaths);
    // More steps than it takes.
    expect(results.at(-1)).toMatchObject({ ended: true, now: wanted, left: [] });
    for (const { now, left, copies } of results) {
      expect([old, wanted]).toContain(now);
      expect([now, ...copies, ...left, undefined]).toContain(old);
      // Only what was just about to take its place may stay.
      expect(left.filter((text) => text !== wanted)).toEqual([]);
    }
  },
  60_000,
);
