import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { PrivateState } from "./private-state.ts";

const maximumBytes = 16 * 1024 * 1024;
const changed = "Saved workspace state changed outside this window. Reopen Zundra before saving.";
const needsAttention = "Saved workspace state needs attention. Its original file was preserved.";
const tooLarge =
  "Saved workspace state exceeds the supported size. The original file was preserved.";

interface Notes {
  notes: string[];
}

let folder: string;
let path: string;
let state: PrivateState<Notes>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  path = join(folder, "window", "state.json");
  state = new PrivateState(path, validate, () => ({ notes: [] }));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function validate(value: unknown): Notes {
  const { notes } = value as Notes;
  if (!Array.isArray(notes)) throw new Error("These are no notes.");
  return { notes };
}

function writeByHand(text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

test("without a file the document is empty and the disk untouched; saving makes it private", () => {
  expect(state.read()).toEqual({ notes: [] });
  expect(readdirSync(folder)).toEqual([]);
  state.write({ notes: ["one"] });
  state.write({ notes: ["two"] });
  expect(readFileSync(path, "utf8")).toBe('{"notes":["two"]}');
  expect(readdirSync(dirname(path))).toEqual(["state.json"]);
  expect(lstatSync(path).mode & 0o777).toBe(0o600);
  expect(lstatSync(dirname(path)).mode & 0o777).toBe(0o700);
});

test("only what this object has read or written is replaced", () => {
  writeByHand('{"notes":["old"]}');
  expect(() => state.write({ notes: [] })).toThrow(changed);
  expect(state.read()).toEqual({ notes: ["old"] });
  state.write({ notes: ["new"] });
  writeByHand('{"notes":["by hand"]}');
  expect(() => state.write({ notes: [] })).toThrow(changed);
  expect(readFileSync(path, "utf8")).toBe('{"notes":["by hand"]}');
  rmSync(path);
  state.write({ notes: ["again"] });
  expect(state.read()).toEqual({ notes: ["again"] });
});

test.each<[string, () => void, string, string]>([
  ["a link to nowhere", () => link("nowhere"), "ENOENT", "ENOENT"],
  ["a folder", () => mkdirSync(path, { recursive: true }), needsAttention, "is not a regular file"],
  ["a file of one byte too many", () => fill(maximumBytes + 1), tooLarge, changed],
  ["broken text", () => writeByHand("{"), "JSON", changed],
  ["another document", () => writeByHand('{"draft":1}'), "These are no notes.", changed],
])("%s in its place is reported and stays", (_name, make, readFailure, writeFailure) => {
  make();
  const before = entry();
  expect(() => state.read()).toThrow(readFailure);
  expect(() => state.write({ notes: [] })).toThrow(writeFailure);
  expect(entry()).toEqual(before);
  expect(readdirSync(dirname(path))).toEqual(["state.json"]);
});

test("a link to a sound file is read, and saving leaves that file as it is", () => {
  const target = join(folder, "linked.json");
  writeFileSync(target, '{"notes":["linked"]}');
  link(target);
  expect(state.read()).toEqual({ notes: ["linked"] });
  state.write({ notes: ["new"] });
  expect(state.read()).toEqual({ notes: ["new"] });
  expect(readFileSync(target, "utf8")).toBe('{"notes":["linked"]}');
});

test("a document that is too large or invalid is refused before anything is touched", () => {
  expect(() => state.write({ notes: ["x".repeat(maximumBytes)] })).toThrow(tooLarge);
  expect(() => state.write({} as Notes)).toThrow("These are no notes.");
  expect(readdirSync(folder)).toEqual([]);
});

function entry() {
  const { ino, mode, size, mtimeMs } = lstatSync(path);
  return { ino, mode, size, mtimeMs };
}

function link(target: string): void {
  mkdirSync(dirname(path));
  symlinkSync(target, path);
}

function fill(size: number): void {
  writeByHand("");
  truncateSync(path, size);
}
