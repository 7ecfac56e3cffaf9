import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { DraftEntry, DraftSnapshot } from "@zundra/protocol/records/drafts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { validateDraftSnapshot } from "./draft-snapshot.ts";
import { DraftStore } from "./draft-store.ts";

const chatId = "00000000-0000-4000-8000-000000000001";
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "drafts-"));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const config = {
  model: "m",
  effort: "high",
  permission: "ask",
  scope: "scratch",
  cwd: null,
} as const;
const newDraft: DraftEntry = {
  module: "work",
  agent: "zundra",
  key: "work:new",
  selected: null,
  stagedChatId: null,
  draft: "Hello",
  attachments: [],
  projectId: null,
  config,
};
const chatDraft: DraftEntry = { ...newDraft, key: `work:${chatId}`, selected: chatId };
const snapshotOf = (...entries: unknown[]): DraftSnapshot => ({
  currentKey: (entries[0] as DraftEntry | undefined)?.key ?? "none",
  entries: entries as DraftEntry[],
});
const fileOf = (id: string, path = `/files/${id}`): ChatAttachment => ({
  id,
  name: id,
  path,
  kind: "file",
  size: 1,
});

test("drafts belong to one window and one account, and the latest come back", () => {
  const store = new DraftStore(root);
  const owner = store.claim("ann", true);
  store.save("ann", owner, snapshotOf(newDraft));
  expect(() => store.claim("ann", false, owner)).toThrow("This saved draft is already open.");
  expect(() => store.load("bob", owner)).toThrow("unavailable for this account");
  expect(() => store.save("bob", owner, snapshotOf())).toThrow("Invalid draft account.");
  expect([store.list("bob"), store.list("ann")[0]?.text]).toEqual([[], "Hello"]);

  const reopened = new DraftStore(root);
  expect(reopened.claim("bob", true)).not.toBe(owner);
  expect(reopened.claim("ann", true)).toBe(owner);
  expect(reopened.load("ann", owner)).toMatchObject(snapshotOf(newDraft));
});

test("a window removes only attachments that it has seen", () => {
  const store = new DraftStore(root);
  const owner = store.claim("ann", true);
  store.save("ann", owner, snapshotOf(chatDraft, newDraft));
  expect(store.appendAttachments("ann", owner, chatId, [fileOf("a"), fileOf("b")])).toBe(true);
  const idsAfter = (knownAttachmentIds: string[], ...entries: DraftEntry[]) => {
    store.save("ann", owner, { ...snapshotOf(...entries), knownAttachmentIds });
    return store
      .load("ann", owner)
      ?.entries.map(({ attachments }) => attachments.map(({ id }) => id));
  };
  expect(idsAfter(["a"], chatDraft)).toEqual([["b"]]);
  expect(idsAfter(["a"], newDraft)).toEqual([[], ["b"]]);
  expect(store.protectsChat(chatId)).toBe(true);
  expect(idsAfter(["a", "b"], newDraft)).toEqual([[]]);
  expect(store.protectsChat(chatId)).toBe(false);
});

test("while a draft is being sent, new attachments belong to the next one alone", () => {
  const store = new DraftStore(root);
  const owner = store.claim("ann", true);
  const sending = { ...chatDraft, key: `${chatDraft.key}:pending-1`, pending: true };
  store.save("ann", owner, snapshotOf(chatDraft, sending));
  store.appendAttachments("ann", owner, chatId, [fileOf("a")]);
  for (let count = 0; count < 2; count += 1) {
    store.save("ann", owner, snapshotOf(chatDraft, sending));
  }
  const { entries = [] } = store.load("ann", owner) ?? {};
  expect(entries.map(({ attachments }) => attachments.length)).toEqual([1, 0]);
});

test("closed windows without content don't fill the file", () => {
  const store = new DraftStore(root);
  for (let count = 0; count < 5; count += 1) {
    const owner = store.claim("ann", false);
    store.save("ann", owner, snapshotOf());
    store.release(owner);
  }
  const { windows } = JSON.parse(readFileSync(join(root, "drafts.json"), "utf8")) as {
    windows: object;
  };
  expect(Object.keys(windows)).toHaveLength(2);
});

test("a file of a newer version stops the store and stays as it is", () => {
  const text = '{"version":1,"windows":{},"labels":[]}';
  writeFileSync(join(root, "drafts.json"), text);
  expect(() => new DraftStore(root)).toThrow("Unknown draft database fields.");
  expect(readFileSync(join(root, "drafts.json"), "utf8")).toBe(text);
});

const attached = (entry: DraftEntry, path: string) => ({
  ...entry,
  attachments: [fileOf("a", path)],
});
const cloudPath = `zundra-attachment:${chatId}`;
test.each<[string, unknown]>([
  ["Invalid draft snapshot.", { currentKey: "" }],
  ["Missing active draft.", { ...snapshotOf(newDraft), currentKey: "work:other" }],
  ["Invalid draft key.", snapshotOf(newDraft, newDraft)],
  ["Invalid draft key.", snapshotOf({ ...chatDraft, key: `${chatDraft.key}:pending-A` })],
  ["Invalid draft owner.", snapshotOf({ ...newDraft, agent: "other" })],
  ["Invalid saved draft chat.", snapshotOf({ ...newDraft, stagedChatId: "../x" })],
  [
    "Invalid saved draft scope.",
    snapshotOf({ ...newDraft, config: { ...config, effort: "most" } }),
  ],
  ["Invalid draft folder.", snapshotOf({ ...newDraft, config: { ...config, cwd: "relative" } })],
  ["Invalid draft attachment path.", snapshotOf(attached(newDraft, cloudPath))],
  ["Invalid saved draft.", snapshotOf({ ...newDraft, draft: "a\0b" })],
  ["Invalid attachment acknowledgements.", { ...snapshotOf(), knownAttachmentIds: [1] }],
])("refuses a snapshot: %s", (message, snapshot) => {
  expect(() => validateDraftSnapshot(snapshot)).toThrow(message);
});

/** What is saved when a window sends these drafts. */
function saved(...entries: unknown[]) {
  const store = new DraftStore(root);
  const owner = store.claim("ann", true);
  const problems = store.save("ann", owner, snapshotOf(...entries));
  return { problems, entries: new DraftStore(root).load("ann", owner)?.entries ?? [] };
}

test("keeps what a draft may hold, and nothing else", () => {
  const entry = {
    ...attached(chatDraft, cloudPath),
    key: `${chatDraft.key}:pending-1a`,
    pending: true,
    config: { ...config, customAgent: "", cwd: "cloud://project", unknown: 1 },
  };
  const named = { ...newDraft, key: "work:new:a1:recovered-b2" };
  const [stored, other] = saved(entry, named).entries;
  expect(other?.key).toBe(named.key);
  expect(stored).toEqual({ ...entry, config: { ...config, cwd: "cloud://project" } });
});

const files = Array.from({ length: 101 }, (_, place) => fileOf(String(place)));
const others = Array.from({ length: 600 }, (_, place) => ({
  ...newDraft,
  key: `work:new:${place}`,
}));
test.each<[string, Partial<DraftEntry> | undefined, object[], object[]]>([
  ["a NUL", { draft: "a\0b" }, [{ draft: "ab" }], []],
  [
    "101 files",
    { attachments: files },
    [{ attachments: files.slice(0, 100) }],
    [{ part: "files", saved: 100, count: 101 }],
  ],
  [
    "a file without a name that can be kept",
    { attachments: [fileOf("a".repeat(161)), fileOf("b")] },
    [{ attachments: [fileOf("b")] }],
    [{ part: "files", saved: 1, count: 2 }],
  ],
  [
    "a text that is too long",
    { draft: "a".repeat(2_000_001) },
    [{ draft: "a".repeat(2_000_000) }],
    [{ part: "characters", saved: 2_000_000, count: 2_000_001 }],
  ],
  ["no sense", { config: { ...config, cwd: "here" } }, [], [{ part: "draft" }]],
])("a draft with %s keeps no other from being saved", (_what, fields, kept, problems) => {
  const wrong = { ...newDraft, ...fields };
  const result = saved(wrong, ...others);
  expect(result.entries).toMatchObject([...kept, ...others]);
  expect(result.problems).toMatchObject(problems);
});

test("drafts that are too large together are cut, the longest first", () => {
  const long = others.slice(0, 5).map((entry) => ({ ...entry, draft: "ü".repeat(1_000_000) }));
  const { entries, problems } = saved(newDraft, ...long);
  expect(entries.map(({ draft }) => draft.length).toSorted((a, b) => a - b)).toEqual([
    5, 500_000, 500_000, 1_000_000, 1_000_000, 1_000_000,
  ]);
  expect(problems).toHaveLength(2);
});
