import { execFileSync } from "node:child_process";
import type * as Fs from "node:fs";
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readCheckedFile } from "./read-file.ts";

/** What another program does between our look at the file and its opening. */
let meanwhile = () => {};

vi.mock("node:fs", async (importOriginal) => {
  const fs = await importOriginal<typeof Fs>();
  const openSync: typeof fs.openSync = (...args) => {
    meanwhile();
    return fs.openSync(...args);
  };
  return { ...fs, openSync };
});

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  path = join(folder, "file");
});
afterEach(() => {
  meanwhile = () => {};
  rmSync(folder, { recursive: true, force: true });
});

const other = () => join(folder, "other");
const write = (text: string, mode = 0o600) => writeFileSync(path, text, { mode });

test("a file of just the allowed size is read", () => {
  write("1234");
  const options = { maximumBytes: 4, singleLink: true, ownerOnly: true };
  expect(readCheckedFile(path, options).bytes.toString()).toBe("1234");
});

test.each<[string, string, () => void]>([
  ["a link", "not a regular file", () => symlinkSync("/etc/hostname", path)],
  ["a folder", "not a regular file", () => mkdirSync(path)],
  ["a pipe that nobody writes to", "not a regular file", () => execFileSync("mkfifo", [path])],
  ["one byte too many", "too large", () => write("12345")],
  ["a second name", "several links", () => (write("1"), linkSync(path, other()))],
  ["readers beside the owner", "open to others", () => write("1", 0o640)],
])("%s is refused: %s", (_name, problem, make) => {
  make();
  const options = { maximumBytes: 4, singleLink: true, ownerOnly: true };
  expect(() => readCheckedFile(path, options)).toThrow(expect.objectContaining({ problem }));
});

test.each<[string, () => void]>([
  ["another file", () => renameSync(other(), path)],
  ["a link", () => (rmSync(path), symlinkSync(other(), path))],
  ["more content", () => write("12345678")],
])("a file that is exchanged for %s at the last moment is refused", (_name, exchange) => {
  write("1234");
  writeFileSync(other(), "4321");
  meanwhile = () => {
    meanwhile = () => {};
    exchange();
  };
  expect(() => readCheckedFile(path, { maximumBytes: 4 })).toThrow(
    expect.objectContaining({ problem: "changed" }),
  );
});
