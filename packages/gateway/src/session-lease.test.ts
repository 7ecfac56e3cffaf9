import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { SessionLease } from "./session-lease.ts";

let folder: string;
let journal: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-lease-"));
  journal = join(folder, "session.json");
});
afterEach(() => rmSync(folder, { recursive: true }));

const writeJournal = (files: object[]) =>
  writeFileSync(journal, JSON.stringify({ format: 1, files }), { mode: 0o600 });

test("settings that a dead run left changed are put back, once", async () => {
  const [changed, added] = [join(folder, "config.toml"), join(folder, "added.json")];
  writeFileSync(changed, "ours");
  writeFileSync(added, "ours");
  writeJournal([
    { path: changed, before: "theirs" },
    { path: added, before: null },
  ]);
  const lease = new SessionLease(journal);
  await lease.recoverIfStale();
  await lease.restore();
  expect(readdirSync(folder)).toEqual(["config.toml"]);
  expect(readFileSync(changed, "utf8")).toBe("theirs");
});

test("a failed restoration can be tried again", async () => {
  writeJournal([{ path: join(folder, "missing", "config.toml"), before: "theirs" }]);
  const lease = new SessionLease(journal);
  await expect(lease.restore()).rejects.toThrow("ENOENT");
  expect(readdirSync(folder)).toEqual(["session.json"]);
});

test("a record that can't be read is reported once, and kept", async () => {
  writeFileSync(journal, "{", { mode: 0o600 });
  const lease = new SessionLease(journal);
  await expect(lease.recoverIfStale()).rejects.toThrow("It was kept as");
  await lease.restore();
  expect(readFileSync(join(folder, readdirSync(folder)[0] as string), "utf8")).toBe("{");
});
