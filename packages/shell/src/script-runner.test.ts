import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createScriptRunner } from "./script-runner.ts";

test("a script runs with the program's own executable and exchanges messages", async () => {
  const folder = mkdtempSync(join(tmpdir(), "script-"));
  const script = join(folder, "script.mjs");
  writeFileSync(
    script,
    `process.on("message", (text) => {
      process.send([text, process.argv[2], process.env.EXTRA], () => process.exit(3));
    });`,
  );
  const runner = createScriptRunner();
  const child = runner.start(script, { args: ["first"], env: { EXTRA: "more" } });
  const message = new Promise((resolve) => child.onMessage(resolve));
  const exit = new Promise((resolve) => child.onExit((...end) => resolve(end)));
  child.send("hello");
  expect(await message).toEqual(["hello", "first", "more"]);
  expect(await exit).toEqual([3, null]);
  child.send("too late");
  rmSync(folder, { recursive: true });

  expect(runner.command("a.mjs", ["b"])).toEqual({
    program: process.execPath,
    args: ["a.mjs", "b"],
    env: {},
  });
  const missing = createScriptRunner("/nowhere/node").start("a.mjs");
  expect(await new Promise((resolve) => missing.onExit((...end) => resolve(end)))).toEqual([
    null,
    null,
  ]);
});
