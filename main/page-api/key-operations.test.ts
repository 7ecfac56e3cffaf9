import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { GeminiKey } from "../billing/gemini-key.ts";
import { LocalCredentials } from "../billing/local-credentials.ts";
import { ProgramLife } from "../program-life.ts";
import type { PageCaller } from "./guard.ts";
import { keyOperations } from "./key-operations.ts";

let folder: string;
let credentials: LocalCredentials;
let key: GeminiKey;
let life: ProgramLife;
let during: () => void | Promise<void>;
let check: (text: string) => Promise<string>;
let operations: ReturnType<typeof keyOperations>;

let page: PageCaller;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-key-"));
  credentials = new LocalCredentials(folder);
  credentials.write("old");
  key = new GeminiKey({ credentials, enable: () => {}, changed: () => {} });
  key.load();
  check = async () => "accepted";
  during = () => {};
  life = new ProgramLife();
  page = pageCaller();
  operations = keyOperations({
    key,
    life,
    stopKeyUsers: async () => during(),
    check: (text) => check(text),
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
  check = async () => "rejected";
  expect(await operations["key:set"](page, "new")).toEqual({ saved: false, reason: "rejected" });
  expect(() => operations["key:set"](page, "  ")).toThrow("Sign in to continue.");
  expect(stored()).toEqual(["old", "old"]);
});

test("a failure or a change of account leaves the old key in use", async () => {
  during = () => Promise.reject(new Error("busy"));
  await expect(operations["key:set"](page, "new")).rejects.toThrow("busy");
  page = pageCaller({
    checkAccount(sentence) {
      throw new Error(sentence);
    },
  });
  const changed = "The account changed while checking the key.";
  await expect(operations["key:set"](page, "new")).rejects.toThrow(changed);
  expect(stored()).toEqual(["old", "old"]);
});

test("nobody but another change of the key waits for a check that takes long", async () => {
  const ends: ((verdict: string) => void)[] = [];
  check = () => new Promise((resolve) => void ends.push(resolve));
  const setting = operations["key:set"](page, "new");
  const clearing = operations["key:clear"](page);
  expect(await life.serialize(() => "settings")).toBe("settings");
  expect(stored()).toEqual(["old", "old"]);
  ends[0]?.("accepted");
  expect([await setting, await clearing, ...stored()]).toEqual([{ saved: true }, true, null, null]);
});
