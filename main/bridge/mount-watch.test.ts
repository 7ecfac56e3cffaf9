import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Clock } from "@zundra/system/clock";
import { expect, onTestFinished, test } from "vitest";
import type { MountRecord } from "./context.ts";
import { watchMount } from "./mount-watch.ts";

/** A watched folder, whose pauses pass when the test says so. */
async function watched(policy: "cloud" | "sparse", root?: string) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-watch-")));
  for (const name of ["src", ".git/refs", "node_modules", ".claude"]) {
    mkdirSync(join(folder, name), { recursive: true });
  }
  const waiting = new Map<object, { ms: number; callback: () => void }>();
  const clock: Clock = {
    now: () => 0,
    after: (ms, callback) => {
      const key = {};
      waiting.set(key, { ms, callback });
      return () => waiting.delete(key);
    },
  };
  const pass = () => {
    const due = [...waiting.values()];
    waiting.clear();
    for (const { callback } of due) callback();
  };
  let changes = 0;
  const compared: boolean[] = [];
  const record = { root: root ?? folder, policy } as MountRecord;
  const events = {
    changed: () => (changes += 1),
    compare: (force: boolean) => compared.push(force),
  };
  const stop = watchMount({ record }, events, clock);
  onTestFinished(() => {
    stop();
    rmSync(folder, { recursive: true });
  });
  await expect.poll(() => waiting.size).toBe(1);
  const put = (path: string) => writeFileSync(join(folder, path), "");
  /** Does something that must be seen. */
  const seen = async (work: () => void) => {
    const before = changes;
    work();
    await expect.poll(() => changes).toBeGreaterThan(before);
  };
  return {
    folder,
    put,
    pass,
    compared,
    seen,
    stop,
    waits: () => [...waiting.values()].map(({ ms }) => ms),
  };
}

test("many changes are one reason to compare, also in folders that come later", async () => {
  const { folder, put, pass, compared, seen, stop, waits } = await watched("cloud");
  pass();
  await seen(() => put("src/a"));
  await seen(() => put(".git/index"));
  await seen(() => put(".claude/settings.json"));
  await seen(() => mkdirSync(join(folder, "new/deep"), { recursive: true }));
  await seen(() => renameSync(join(folder, "src"), join(folder, "moved")));
  await expect
    .poll(async () => {
      put(`new/deep/${Math.random()}`);
      put(`moved/${Math.random()}`);
      return waits();
    })
    .toEqual([1500]);
  pass();
  expect(compared).toEqual([false, false]);
  stop();
  expect(waits()).toEqual([]);
});

test("a folder that can't be watched is compared every few minutes", async () => {
  const { pass, compared, waits } = await watched("sparse", "/nowhere");
  expect(waits()).toEqual([180_000]);
  pass();
  expect([compared, waits()]).toEqual([[true], [180_000]]);
});
