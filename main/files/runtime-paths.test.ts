import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  mediaArtifactChatParts,
  mediaArtifactDirectoryParts,
  zundraRuntimeHome,
} from "./runtime-paths.ts";

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "zundra-test-"));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test("whatever a chat is called, its media lie in a folder of their own", () => {
  const sha256OfAbc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  expect(mediaArtifactChatParts("abc")).toEqual(["artifacts", "media", sha256OfAbc]);
  const parts = mediaArtifactDirectoryParts("../..", "abc");
  expect(parts).toEqual([...mediaArtifactChatParts("../.."), sha256OfAbc]);
});

test("the engine's home is the one that exists, and two of them are left to the user", () => {
  const current = join(root, "runtime", "zundra");
  const former = join(root, "runtime", "antigravity");
  expect(zundraRuntimeHome(root)).toBe(current);
  expect(readdirSync(root)).toEqual([]);
  mkdirSync(former, { recursive: true });
  expect(zundraRuntimeHome(root)).toBe(former);
  symlinkSync("nowhere", current);
  expect(() => zundraRuntimeHome(root)).toThrow("Two primary runtime homes contain state.");
});
