import fs, { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readOrBeginAnew } from "./damaged-file.ts";
import { replaceFile } from "./replace-file.ts";

afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

const held = Object.assign(new Error("held"), { code: "EPERM" });
let folder = "";
let path = "";

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "held-"));
  path = join(folder, "state.json");
  writeFileSync(path, "old");
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
});

test("on Windows, a file that a virus scanner holds for a moment is replaced all the same", () => {
  const { renameSync } = fs;
  vi.spyOn(fs, "renameSync")
    .mockImplementationOnce(() => {
      throw held;
    })
    .mockImplementation(renameSync);
  syncBuiltinESMExports();
  replaceFile(path, "new");
  expect(readFileSync(path, "utf8")).toBe("new");
});

test("on Windows, a state file that is held for a moment isn't taken for a damaged one", () => {
  const onProblem = vi.fn<() => void>();
  const read = vi
    .fn<() => string>(() => readFileSync(path, "utf8"))
    .mockImplementationOnce(() => {
      throw new Error("The list can't be read.", { cause: held });
    });
  expect(readOrBeginAnew(path, onProblem, read)).toBe("old");
  expect(onProblem).not.toHaveBeenCalled();
  expect(readdirSync(folder)).toEqual(["state.json"]);
});
