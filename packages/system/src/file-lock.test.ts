import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as aMomentLater } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { withFileLock } from "./file-lock.ts";

test("one works at a time, and a holder that has died or failed keeps nobody out", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-lock-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "lock");
  const { pid } = spawnSync(process.execPath, ["--version"]);
  writeFileSync(path, `${pid} dead`);
  const fails = withFileLock(path, () => {
    throw new Error("no");
  });
  await expect(fails).rejects.toThrow("no");

  // Left by others whose numbers are in use again.
  for (const [holder, writtenAt] of [
    [process.pid, Date.now() / 1000],
    [process.ppid, 1],
  ] as const) {
    writeFileSync(path, `${holder} dead`);
    utimesSync(path, writtenAt, writtenAt);
    expect(await withFileLock(path, () => "free")).toBe("free");
  }

  writeFileSync(path, `${process.ppid} alive`);
  const work = withFileLock(path, () => existsSync(path));
  expect(await Promise.race([work, aMomentLater("waits")])).toBe("waits");
  rmSync(path);
  expect(await work).toBe(true);
  expect(readdirSync(folder)).toEqual([]);
});
