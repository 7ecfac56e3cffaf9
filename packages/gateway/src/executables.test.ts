import { appendFileSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { fileIdentity, readBinaryVersion } from "./executables.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function tool(script: string): string {
  const path = join(folder, "tool");
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
}

test("a tool is known by its file, through a link too, until that changes", () => {
  const path = tool("");
  const link = join(folder, "link");
  symlinkSync(path, link);
  const identity = fileIdentity(path);
  expect(fileIdentity(link)).toBe(identity);
  appendFileSync(path, "exit\n");
  expect(fileIdentity(link)).not.toBe(identity);
});

test("a tool tells its version without seeing the user's home", async () => {
  const path = tool(`[ "$HOME" -ef . ] && echo "tool $1: 2.1.316 (Tool)"`);
  expect(await readBinaryVersion(path)).toBe("2.1.316");
});

test.each([
  ["says nothing of use", "echo hello", "did not tell its version"],
  ["fails", "echo 1.2.3; exit 4", "ended with status 4"],
])("a tool that %s has no version", async (_name, script, message) => {
  await expect(readBinaryVersion(tool(script))).rejects.toThrow(message);
});
