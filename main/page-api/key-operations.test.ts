import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { GeminiKey } from "../billing/gemini-key.ts";
import { LocalCredentials } from "../billing/local-credentials.ts";
import { OpenWindows } from "../open-windows.ts";
import { ProgramLife } from "../program-life.ts";
import type { PageCaller } from "./guard.ts";
import { keyOperations } from "./key-operations.ts";

let folder: string;
let credentials: LocalCredentials;
let key: GeminiKey;
let uid: string;
let during: () => void | Promise<void>;
let verdict: string;
let operations: ReturnType<typeof keyOperations>;

const page: PageCaller = {
  window: new OpenWindows().add({ window: fakeShell().openWindow() }),
  file: undefined,
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-key-"));
  credentials = new LocalCredentials(folder);
  credentials.write("old");
  key = new GeminiKey({ credentials, enable: () => {}, changed: () => {} });
  key.load();
  uid = "ada";
  verdict = "accepted";
  during = () => {};
  operations = keyOperations({
    key,
    account: () => uid,
    life: new ProgramLife(),
    stopKeyUsers: async () => during(),
    check: async () => verdict,
  });
});
afterEach(() => rmSync(folder, { recursive: true }));

const stored = () => [key.current, credentials.read().key];

test("an accepted key takes the place of the old one, which nobody can use meanwhile", async () => {
  let seen: string | null = "";
  during = () => void (seen = key.current);
  expect(await operations["key:set"](page, " new ")).toEqual({ saved: true });
  expect([seen, ...stored()]).toEqual([null, "new", "new"]);
  expect(await operations["key:clear"](page)).toBe(true);
  expect(operations["key:status"](page)).toMatchObject({ hasKey: false, keyUnreadable: false });
  expect(stored()).toEqual([null, null]);
});

test("a key that isn't accepted changes nothing", async () => {
  verdict = "rejected";
  expect(await operations["key:set"](page, "new")).toEqual({ saved: false, reason: "rejected" });
  expect(() => operations["key:set"](page, "  ")).toThrow("Sign in to continue.");
  expect(stored()).toEqual(["old", "old"]);
});

test("a failure or a change of account leaves the old key in use", async () => {
  during = () => Promise.reject(new Error("busy"));
  await expect(operations["key:set"](page, "new")).rejects.toThrow("busy");
  const setting = operations["key:set"](page, "new");
  uid = "eve";
  await expect(setting).rejects.toThrow("The account changed while checking the key.");
  expect(stored()).toEqual(["old", "old"]);
});
