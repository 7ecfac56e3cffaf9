import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { ChatStore } from "./chat-store.ts";

let root: string;
let problems: unknown[];

beforeEach(() => {
  vi.useFakeTimers();
  root = mkdtempSync(join(tmpdir(), "chats-"));
  problems = [];
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(root, { recursive: true, force: true });
});

const open = () => new ChatStore(root, { onProblem: (error) => problems.push(error) });
const at = (...names: string[]) => join(root, ...names);
const chatFile = (id: string) => at("chats", id, "chat.json");
const readJson = (path: string) => JSON.parse(readFileSync(path, "utf8")) as ChatRecord;
const modeOf = (path: string) => statSync(path).mode & 0o777;
const idOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

function turnOf(id: string, fields: Partial<TurnRecord> = {}): TurnRecord {
  return { id, status: "completed", startedAt: "2026-01-01T00:00:00.000Z", items: [], ...fields };
}

/** A store with one chat of two turns, closed properly. */
function saveChat(): string {
  const store = open();
  const chat = store.create({ agent: "codex" });
  chat.turns = [turnOf("one"), turnOf("two")];
  store.changed(chat, true);
  store.flush();
  return chat.id;
}

test("a new store writes nothing before its first chat, and then for its owner alone", () => {
  expect([open().list(), readdirSync(root)]).toEqual([[], ["chats"]]);
  const { id } = open().create({});
  expect([modeOf(at("chats")), modeOf(at("chats.json")), modeOf(chatFile(id))]).toEqual([
    0o700, 0o600, 0o600,
  ]);
  expect(() => open().create({}, id)).toThrow("Invalid or duplicate chat identity.");
  expect(() => open().create({}, "../escape")).toThrow("Invalid or duplicate chat identity.");
  expect(() => open().get(idOf(9))).toThrow("Chat not found.");
});

test("a start reads the index alone, and a chat when it is asked for", () => {
  const id = saveChat();
  const file = readFileSync(chatFile(id));
  rmSync(chatFile(id));
  const store = open();
  expect(store.list()[0]).toMatchObject({ id, agent: "codex", turns: [] });
  expect(store.summaries()[0]).toMatchObject({ turnCount: 2 });
  expect(() => store.get(id)).toThrow("Couldn’t open this chat’s history.");
  writeFileSync(chatFile(id), file);
  expect(store.get(id).turns).toHaveLength(2);
  expect(problems).toEqual([]);
});

test("what ran when the program ended is interrupted, however deep it lies", () => {
  const store = open();
  const chat = store.create({});
  const inner = { id: "inner", type: "commandExecution", status: "inProgress" };
  const items = [{ id: "helper", type: "collaborationAgent", status: "starting", items: [inner] }];
  chat.status = "running";
  chat.turns = [turnOf("one"), turnOf("two", { status: "inProgress" }), turnOf("one", { items })];
  store.changed(chat, true);

  const reopened = open();
  expect(reopened.list()[0]?.status).toBe("idle");
  const [first, second] = reopened.get(chat.id).turns;
  expect(first?.items[0]).toMatchObject({
    status: "interrupted",
    items: [{ status: "interrupted" }],
  });
  expect(second?.status).toBe("interrupted");
  expect(reopened.get(chat.id).turns).toHaveLength(2);
});

test("storing a row of the list keeps the history that the row lacks", () => {
  const id = saveChat();
  const store = open();
  const [row] = store.list();
  if (!row) throw new Error("The chat is missing.");
  store.changed({ ...row, title: "Copied", turns: [turnOf("three")] }, true);
  row.title = "Renamed";
  store.changed({ ...row, turns: [] }, true);
  const turns = [{ id: "one" }, { id: "two" }, { id: "three" }];
  expect(readJson(chatFile(id))).toMatchObject({ title: "Renamed", turns });

  rmSync(chatFile(id));
  const unreadable = open();
  expect(() => unreadable.changed({ ...row, turns: [] }, true)).toThrow("Couldn’t open this chat");
  expect(existsSync(chatFile(id))).toBe(false);
});

test("changes are written together after half a second, or at once, and times always rise", () => {
  const store = open();
  const [first, second] = [store.create({}), store.create({})];
  expect(second.createdAt > first.createdAt).toBe(true);
  first.title = "Later";
  store.changed(first);
  expect(readJson(chatFile(first.id)).title).toBe("New chat");
  vi.advanceTimersByTime(500);
  expect(readJson(chatFile(first.id)).title).toBe("Later");
  expect(store.list().map(({ id }) => id)).toEqual([first.id, second.id]);

  second.title = "Now";
  store.changed(second, true, false);
  expect(store.list()[0]).toBe(first);
  expect([store.revision(first.id), store.revision(second.id)]).toEqual([1, 1]);
  // The program ends here, before the index is written again.
  expect(open().summaries()[1]?.title).toBe("Now");
  store.flush();
  expect([readdirSync(root), vi.getTimerCount()]).toEqual([["chats", "chats.json"], 0]);
});

test("a chat that can't be saved is reported, tried again, and holds up no other", () => {
  const store = open();
  const [blocked, free] = [store.create({}), store.create({})];
  rmSync(at("chats", blocked.id), { recursive: true });
  writeFileSync(at("chats", blocked.id), "in the way");
  for (const chat of [blocked, free]) store.changed(Object.assign(chat, { title: "Changed" }));
  vi.advanceTimersByTime(500);
  expect(problems).toHaveLength(1);
  expect(readJson(chatFile(free.id)).title).toBe("Changed");
  rmSync(at("chats", blocked.id));
  vi.advanceTimersByTime(5000);
  expect(readJson(chatFile(blocked.id)).title).toBe("Changed");
  expect(vi.getTimerCount()).toBe(0);
});

test("a deleted chat leaves what chats copied from it still need, and doesn't come back", () => {
  const store = open();
  const source = store.create({});
  const attachments = at("chats", source.id, "attachments");
  mkdirSync(attachments);
  const copy = store.create({ inheritedAttachmentRoots: [attachments] });
  store.delete(source.id);
  expect(readdirSync(at("chats", source.id))).toEqual(["attachments"]);
  expect(() => store.changed(source)).toThrow("Chat not found.");
  store.delete(copy.id);
  expect([open().list(true), existsSync(at("chats", copy.id))]).toEqual([[], false]);
});

test("an index of whole chats becomes one file for each chat, and a copy of it is kept", () => {
  const base = { title: "Old", createdAt: "2025-01-01", updatedAt: "2025-01-02", archived: false };
  const chats = [1, 2].map((number) => ({
    ...base,
    id: idOf(number),
    status: "waiting",
    turns: [turnOf("one", { status: "reconnecting" })],
  }));
  const text = JSON.stringify({ version: 1, chats: [{ id: "?" }, ...chats] });
  writeFileSync(at("chats.json"), text);
  open();
  expect(readFileSync(at("chats.v1.backup.json"), "utf8")).toBe(text);
  expect(readJson(at("chats.json"))).toMatchObject({ version: 2, chats: [{ turnCount: 1 }, {}] });
  expect(readJson(chatFile(idOf(2)))).toMatchObject({
    status: "idle",
    turns: [{ status: "interrupted" }],
  });
});

describe("damage is kept and reported", () => {
  const sound = '{"version":2,"chats":[]}';
  test.each<[string, () => void]>([
    ["cut", () => writeFileSync(at("chats.json"), sound.slice(0, 15))],
    ["of another version", () => writeFileSync(at("chats.json"), sound.replace("2", "3"))],
    ["a folder", () => mkdirSync(at("chats.json"))],
    ["a link to a missing disk", () => symlinkSync(at("missing"), at("chats.json"))],
  ])("an index that is %s stops the start", (_name, damage) => {
    damage();
    const before = readdirSync(root);
    expect(open).toThrow("Couldn’t read chat history format.");
    expect(readdirSync(root)).toEqual([...before, "chats"].toSorted());
  });

  test("a row with damaged fields is taken from the chat itself, and a lost one is kept in a copy", () => {
    const [kept, lost] = [saveChat(), saveChat()];
    const damaged = readFileSync(at("chats.json"), "utf8")
      .replace(lost, lost.replace(/./, "?"))
      .replaceAll('"updatedAt"', '"updatedBt"');
    writeFileSync(at("chats.json"), damaged);
    const store = open();
    expect(store.summaries()).toMatchObject([{ id: kept, turnCount: 2 }]);
    expect(problems).toHaveLength(1);
    store.create({}, lost);
    const names = readdirSync(root).filter((name) => name.includes("damaged"));
    expect(names.map((name) => readFileSync(at(name), "utf8"))).toEqual([damaged]);
    expect(readdirSync(at("chats", lost))).toHaveLength(2);
  });

  test.each([
    ["cut", (text: string) => text.slice(0, -9)],
    ["of another chat", (text: string) => text.replace('"id":"', '"id":"x')],
    ["without its turns", (text: string) => text.replace('"turns"', '"turnt"')],
    ["with a damaged turn", (text: string) => text.replace('"items":[]', '"items":null')],
  ])("a chat file %s stays as it is", (_name, damage) => {
    const id = saveChat();
    const damaged = damage(readFileSync(chatFile(id), "utf8"));
    writeFileSync(chatFile(id), damaged);
    const store = open();
    expect(() => store.get(id)).toThrow("Your existing data was kept safe.");
    store.create({});
    store.flush();
    expect(readFileSync(chatFile(id), "utf8")).toBe(damaged);
    expect(store.list()).toHaveLength(2);
  });
});
