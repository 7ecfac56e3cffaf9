import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { freeElsewhere } from "./free-elsewhere.ts";

const descriptors = "/proc/self/fd";

function isOpen(path: string): boolean {
  return readdirSync(descriptors).some((name) => {
    try {
      return readlinkSync(join(descriptors, name)).startsWith(path);
    } catch {
      // The one that the list was read with.
      return false;
    }
  });
}

function fail(): never {
  throw new Error("Not now.");
}

test.runIf(process.platform === "linux")(
  "a file is held while it is removed, and let go of afterwards, also when that fails",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "free-"));
    const path = join(folder, "long.json");
    writeFileSync(path, "old");
    expect(() => freeElsewhere(path, fail)).toThrow("Not now.");
    await expect.poll(() => isOpen(path)).toBe(false);
    freeElsewhere(path, () => {
      rmSync(path);
      expect(isOpen(path)).toBe(true);
    });
    await expect.poll(() => isOpen(path)).toBe(false);
    rmSync(folder, { recursive: true });
  },
);

test.runIf(process.platform !== "win32")("a pipe in the file's place keeps nobody waiting", () => {
  const folder = mkdtempSync(join(tmpdir(), "free-"));
  const path = join(folder, "pipe");
  execFileSync("mkfifo", [path]);
  freeElsewhere(path, () => rmSync(path));
  expect(existsSync(path)).toBe(false);
  rmSync(folder, { recursive: true });
});
