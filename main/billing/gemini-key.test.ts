import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { GeminiKey } from "./gemini-key.ts";
import { LocalCredentials } from "./local-credentials.ts";

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-key-"));
  path = join(folder, "credentials.json");
});
afterEach(() => rmSync(folder, { recursive: true }));

function started(changes: (string | null)[] = []): GeminiKey {
  const key: GeminiKey = new GeminiKey({
    credentials: new LocalCredentials(folder),
    enable: () => changes.push("enabled"),
    changed: () => changes.push(key.current),
  });
  key.load();
  return key;
}

test("a key is kept for its owner alone, until it is forgotten", () => {
  const changes: (string | null)[] = [];
  const key = started(changes);
  expect(() => key.storeKey("")).toThrow("Sign in to continue.");
  key.storeKey("AIza");
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(started().current).toBe("AIza");

  const giveBack = key.withhold();
  expect(key.current).toBeNull();
  giveBack();
  key.drop();
  key.forget();
  // Whoever hears of a key can use it.
  expect(changes).toEqual(["enabled", "AIza", "AIza", null]);
  expect([started().current, started().unreadable]).toEqual([null, false]);
});

test.each(['{"geminiApiKey":""}', '{"geminiApiKey":4}', "{"])("%j holds no key", (text) => {
  writeFileSync(path, text);
  expect([started().current, started().unreadable]).toEqual([null, true]);
});
