import "fake-indexeddb/auto";
import type { SessionDocument, SessionSummary, SessionTurn } from "@zundra/protocol/session";
import { IDBFactory } from "fake-indexeddb";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { message, summary } from "../../../tests/doubles/workspace-service/plain-client.ts";
import type { NewOutboxEntry } from "./outbox-entry.ts";
import { WorkspaceCache } from "./workspace-cache.ts";

let cache: WorkspaceCache;
beforeEach(async () => {
  vi.stubGlobal("indexedDB", new IDBFactory());
  cache = await WorkspaceCache.open("ada");
});
afterEach(() => {
  cache.close();
  vi.unstubAllGlobals();
});

const time = (minute: number) => `2027-01-01T00:${String(minute).padStart(2, "0")}:00.000Z`;
const turn = (id: string): SessionTurn => ({
  id,
  status: "completed",
  items: [],
  agent: "zundra",
  model: "auto",
  effort: "high",
  startedAt: time(1),
  completedAt: time(2),
});
const listed = (changes: Partial<SessionSummary> = {}): SessionSummary => ({
  ...(summary("chat") as SessionSummary),
  updatedAt: time(5),
  ...changes,
});
const document = (changes: Partial<SessionSummary> = {}, turns = 0, seq = 1): SessionDocument => ({
  seq,
  chat: listed({ turnCount: turns, ...changes }),
  turns: Array.from({ length: turns }, (_, index) => turn(`turn-${index}`)),
  requests: [],
});
const waitingMessage = (chatId: string, key: string): NewOutboxEntry => ({
  kind: "send",
  chatId,
  key,
  at: time(0),
  submission: { ...message("Hi"), clientMessageId: key } as never,
  attachments: [],
});
const page = (chats: SessionSummary[], removed: string[] = []) => ({
  from: "",
  cursor: "next",
  chats,
  removed,
});

test.for<[string, held: SessionDocument, listed: SessionSummary, shown: Partial<SessionSummary>]>([
  [
    "a list that was read late doesn't end a turn",
    document({ title: "Quay", status: "running" }, 3),
    listed({ title: "Quay", status: "idle", turnCount: 2 }),
    { status: "running", turnCount: 3 },
  ],
  [
    "nor does it take the name away",
    document({ title: "Quay", status: "running" }, 3),
    listed({ turnCount: 2, updatedAt: time(6) }),
    { title: "Quay", updatedAt: time(6) },
  ],
  ["what is older isn't taken", document({ title: "Quay" }), listed({ updatedAt: time(4) }), {}],
  ["but a name is", document(), listed({ title: "Quay", updatedAt: time(4) }), { title: "Quay" }],
  [
    "a choice that holds by now no longer waits",
    document({ pendingSelection: { model: "next" } }),
    listed({ model: "next" }),
    { model: "next", pendingSelection: undefined },
  ],
])("%s", async ([, held, listed, shown]) => {
  await cache.snapshot(held);
  expect(await cache.mergeIndex(page([listed]))).toMatchObject([{ id: "chat" }]);
  const expected = { ...held.chat, ...shown };
  const kept = await cache.document("chat");
  expect(kept).toMatchObject({ turns: held.turns, seq: held.seq });
  for (const chat of [(await cache.summaries())[0], kept?.chat]) {
    const { updatedAt: _time, ...fields } = expected;
    expect(chat).toMatchObject(JSON.parse(JSON.stringify(fields)) as object);
    expect(chat?.pendingSelection).toBeUndefined();
  }
});

test("a page that another window has read already changes nothing", async () => {
  await cache.mergeIndex(page([]));
  expect(await cache.mergeIndex(page([listed()]))).toBeUndefined();
  expect(await cache.summaries()).toEqual([]);
  expect(await cache.resetIndexCursor("other")).toBe(false);
  expect(await cache.resetIndexCursor("next")).toBe(true);
  expect(await cache.indexCursor()).toBe("");
});

test("an older state never replaces a newer one, and a beginning turn not the name", async () => {
  await cache.snapshot(document({ title: "Quay" }, 0, 5));
  expect(await cache.snapshot(document({ title: "Old" }, 0, 4))).toMatchObject({ seq: 5 });
  const begun = await cache.snapshot(document({ status: "running" }, 1, 6));
  expect(begun.chat.title).toBe("Quay");
  expect(await cache.summaries()).toMatchObject([{ title: "Quay", lastTurnActivityAt: time(2) }]);
});

test("a deleted chat leaves the messages that waited for it", async () => {
  await cache.enqueue(waitingMessage("chat", "one"), document());
  await expect(cache.enqueue(waitingMessage("b", "one"), document({ id: "b" }))).rejects.toThrow(
    "constraint",
  );
  expect(await cache.document("b")).toBeUndefined();

  expect(await cache.withdraw("chat", "one")).toBeUndefined();
  await cache.mergeIndex(page([], ["chat"]));
  expect([await cache.document("chat"), await cache.summaries()]).toEqual([undefined, []]);
  expect(await cache.pending()).toMatchObject([{ key: "one", failure: 410 }]);
  const taken = await Promise.all([cache.withdraw("chat", "one"), cache.withdraw("chat", "one")]);
  expect(taken).toMatchObject([{ key: "one" }, undefined]);
});

test("the chat that was opened longest ago is forgotten first, but none with a message", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const open = async (id: string, minute: number) => {
    vi.setSystemTime(time(minute));
    await cache.snapshot(document({ id }));
  };
  await open("waits", 0);
  await open("oldest", 1);
  await open("read again", 2);
  for (let index = 0; index < 197; index += 1) await open(`chat-${index}`, 3);
  await cache.enqueue(waitingMessage("waits", "one"));
  vi.setSystemTime(time(4));
  await cache.document("read again", true);
  await open("new", 5);
  vi.useRealTimers();
  const ids = (await cache.allDocuments()).map(({ chat }) => chat.id);
  expect(ids).toHaveLength(200);
  expect(ids).not.toContain("oldest");
  expect(ids).toEqual(expect.arrayContaining(["waits", "read again", "new"]));
  expect(await cache.summaries()).toHaveLength(201);
});

const set = (window: WorkspaceCache, name: string) =>
  window.mutateMetadata<Record<string, boolean>>("uiPreferences", {}, (all) => {
    all[name] = true;
  });

test("two windows change the same record, and both changes stay", async () => {
  const other = await WorkspaceCache.open("ada");
  await Promise.all([set(cache, "a"), set(other, "b"), set(cache, "c")]);
  expect(await cache.metadata("uiPreferences")).toEqual({ a: true, b: true, c: true });
  const failing = cache.mutateMetadata<Record<string, boolean>>("uiPreferences", {}, () => {
    throw new Error("Full");
  });
  await expect(failing).rejects.toThrow("Full");
  expect(await cache.metadata("uiPreferences")).toEqual({ a: true, b: true, c: true });
  other.close();

  const grace = await WorkspaceCache.open("grace");
  expect(await grace.metadata("uiPreferences")).toBeUndefined();
  grace.close();
  await expect(WorkspaceCache.open("")).rejects.toThrow("identity is required");
});

test("what was shown last is there before the network answers", async () => {
  await cache.putMetadata("uiPreferences", { width: 300 });
  const empty = { preferences: { width: 300 } };
  const drafts = { currentKey: "now", entries: [{ key: "now", selected: "chat" }] };
  await cache.snapshot(document());
  await cache.putMetadata("drafts", drafts);
  expect(await cache.startup()).toEqual(empty);
  await cache.putMetadata("bootstrap", { settings: {} });
  await cache.enqueue(waitingMessage("chat", "one"));
  await cache.enqueue(waitingMessage("b", "two"));
  expect(await cache.startup()).toMatchObject({
    ...empty,
    view: { drafts, document: { chat: { id: "chat" } }, outbox: [{ key: "one" }] },
  });
  expect(await cache.startup("none")).toEqual(empty);
  const pending = { currentKey: "now", entries: [{ ...drafts.entries[0], pending: true }] };
  await cache.putMetadata("drafts", pending);
  expect(await cache.startup("chat")).toEqual(empty);
});
