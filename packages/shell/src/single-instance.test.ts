import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { lockInstance } from "./single-instance.ts";

let home: string;
beforeEach(() => void (home = mkdtempSync(join(tmpdir(), "instance-"))));
afterEach(() => rmSync(home, { recursive: true }));

/** Starts that take the lock at the same time; each hears of the others that come later. */
async function start(folder: string, names: readonly string[]) {
  const heard: string[][] = [];
  const onStart = (args: readonly string[]) => heard.push([...args]) > 0;
  const locks = await Promise.all(
    names.map((arg) => lockInstance({ folder, args: [arg], name: "Zundra", onStart })),
  );
  const winners = locks.filter((lock) => lock !== undefined);
  return { heard, winners, close: () => winners.forEach((lock) => lock.close()) };
}

test.each(["short", "long/".repeat(30)])("of several starts one wins: %s path", async (path) => {
  const folder = join(home, path);
  const { heard, winners, close } = await start(folder, ["a", "b", "c"]);
  expect(winners).toHaveLength(1);
  expect(heard).toHaveLength(2);
  expect((await start(folder, ["zundra://settings"])).winners).toEqual([]);
  expect(heard.at(-1)).toEqual(["zundra://settings"]);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  close();
});

test("a start waits for a program that is about to end, and not for one that is silent", async () => {
  const lock = (onStart: () => boolean) =>
    lockInstance({ folder: home, args: [], name: "Zundra", onStart }, { answer: 100, end: 5000 });
  const ending = await lock(() => {
    setTimeout(() => ending?.close(), 100);
    return false;
  });
  const next = await lock(() => true);
  expect(next).toBeDefined();
  next?.close();

  const silent = createServer({ allowHalfOpen: true }).listen(join(home, "instance"));
  await once(silent, "listening");
  await expect(lock(() => true)).rejects.toThrow("Zundra runs already, but doesn’t answer.");
  silent.close();
});

test("the lock of a killed program is taken over, by one", async () => {
  const path = join(home, "instance");
  const program = `require("net").createServer().listen(process.argv[1], () => console.log())`;
  const child = spawn(process.execPath, ["-e", program, path]);
  await once(child.stdout, "data");
  child.kill("SIGKILL");
  await once(child, "exit");
  expect(existsSync(path)).toBe(true);

  const { heard, winners, close } = await start(home, ["a", "b"]);
  expect([winners.length, heard.length]).toEqual([1, 1]);
  close();
});
