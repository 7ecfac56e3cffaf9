import { realpathSync } from "node:fs";
import { expect, test } from "vitest";
import { launch } from "./owned-process.ts";
import { commandLineOf, runningPrograms } from "./running-programs.ts";

test("a running program is found by its executable and its command line", async () => {
  const program = launch("/bin/sleep", ["61"], { env: {} });
  await program.started;
  const found = (await runningPrograms()).find(({ pid }) => pid === program.pid);
  expect(found).toMatchObject({ parent: process.pid, path: realpathSync("/bin/sleep") });
  expect(await commandLineOf(program.pid!)).toMatch(/sleep 61$/);
  await program.stop();
});
