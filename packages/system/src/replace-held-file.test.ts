import fs, { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { replaceFile } from "./replace-file.ts";

afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

test("on Windows, a file that a virus scanner holds for a moment is replaced all the same", () => {
  const folder = mkdtempSync(join(tmpdir(), "held-"));
  const path = join(folder, "state.json");
  writeFileSync(path, "old");
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  const held = Object.assign(new Error("held"), { code: "EPERM" });
  const { renameSync } = fs;
  vi.spyOn(fs, "renameSync")
    .mockImplementationOnce(() => {
      throw held;
    })
    .mockImplementation(renameSync);
  syncBuiltinESMExports();
  replaceFile(path, "new");
  expect(readFileSync(path, "utf8")).toBe("new");
  rmSync(folder, { recursive: true });
});
