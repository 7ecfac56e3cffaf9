import {
  existsSync,
  lstatSync,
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
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { DamagedFileError } from "@zundra/system/damaged-file";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { collectGarbage } from "../../../tests/doubles/garbage.ts";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import { ChatStore } from "./chat-store.ts";
import { removeFromOldForm } from "./disk/chat-index.ts";

let root: string;
let problems: unknown[];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "chats-"));
  problems = [];
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const open = (clock = new ManualClock()) =>
  new ChatStore(root, { onProblem: (error) => problems.push(error), clock });
const at = (...names: string[]) => join(root, ...names);
const chatFile = (id: string) => at("chats", id, "chat.json");
const readJson = (path: string) => JSON.parse(readFileSync(path, "utf8")) as ChatRecord;
const modeOf = (path: string) => statSync(path).mode & 0o777;
const idOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

function turnOf(id: string, fields: Partial<TurnRecord> = {}): TurnRecord {
  return { id, status: "completed", startedAt: "2026-01-01T00:00:00.000Z", items: [], ...fields };
}

/** A store with one chat of two turns, closed properly. */
async function saveChat(): Promise<string> {
  const store = open();
  const chat = store.create({ agent: "codex" });
  chat.turns = [turnOf("one"), turnOf("two")];
  store.changed(chat);
  await store.stop();
  return chat.id;
}

/** The texts of all items of all turns, as the next start finds them. */
async function savedTexts(id: string): Promise<unknown[]> {
  return (await open().open(id)).turns.map(({ items }) => items.map(({ text }) => text));
}

test("a new store writes nothing before its first chat, and then for its owner alone", async () => {
  expect([open().summaries(), readdirSync(root)]).toEqual([[], ["chats"]]);
  const store = open();
  const { id } = store.create({});
  await store.stop();
  const modes = [at("chats"), at("chats.json"), chatFile(id)].map(modeOf);
  expect(modes).toEqual([0o700, 0o600, 0o600]);
  expect(() => open().create({}, id)).toThrow("Invalid or duplicate chat identity.");
  expect(() => open().create({}, "../escape")).toThrow("Invalid or duplicate chat identity.");
  expect(() => open().get(idOf(9))).toThrow("Chat not found.");
});

test("a start reads the index alone, and a chat when it is opened", async () => {
  const id = await saveChat();
  const file = readFileSync(chatFile(id));
  rmSync(chatFile(id));
  const store = open();
  expect(store.summaries()).toMatchObject([{ id, agent: "codex", turnCount: 2 }]);
  expect(() => store.get(id)).toThrow("Couldn’t open this chat’s history.");
  await expect(store.open(id)).rejects.toThrow("Couldn’t open this chat’s history.");
  writeFileSync(chatFile(id), file);
  const [first, second] = await Promise.all([store.open(id), store.open(id)]);
  expect([first.turns.length, first === second, store.get(id) === first]).toEqual([2, true, true]);
  expect(problems).toEqual([]);
});

test("a chat that rests leaves the memory, and a record that somebody still has stays the chat's", async () => {
  const id = await saveChat();
  const clock = new ManualClock();
  const store = open(clock);
  const left = new WeakRef(await store.open(id));
  const other = store.create({});
  await clock.pass(10 * 60_000);
  await collectGarbage();
  expect(left.deref()).toBeUndefined();
  expect(clock.pending).toBe(0);

  other.turns.push(turnOf("late"));
  store.changed(other, true);
  expect([store.get(other.id), await store.open(other.id)]).toEqual([other, other]);
  await store.stop();
  expect((await open().open(other.id)).turns).toHaveLength(1);
  expect(store.get(id).turns).toHaveLength(2);
});

test("what ran when the program ended is interrupted, however deep it lies", async () => {
  const store = open();
  const chat = store.create({});
  const inner = { id: "inner", type: "commandExecution", status: "inProgress" };
  const items = [{ id: "helper", type: "collaborationAgent", status: "starting", items: [inner] }];
  chat.status = "running";
  chat.turns = [turnOf("one"), turnOf("two", { status: "inProgress" }), turnOf("one", { items })];
  store.changed(chat);
  await store.flush();

  const reopened = open();
  expect(reopened.summary(chat.id)?.status).toBe("idle");
  const { status, turns } = await reopened.open(chat.id);
  expect([status, turns.map((turn) => turn.status)]).toEqual([
    "idle",
    ["completed", "interrupted"],
  ]);
  expect(turns[0]?.items[0]).toMatchObject({
    status: "interrupted",
    items: [{ status: "interrupted" }],
  });
});

test("a row of the list can't take the place of a chat, and its fields change without the turns", async () => {
  const id = await saveChat();
  const store = open();
  const row = store.summary(id);
  expect(() => store.changed({ ...row, turns: [] } as unknown as ChatRecord)).toThrow("open chat");
  store.setFields(id, { title: "Renamed", agent: undefined }, true);
  expect(open().summaries()).toMatchObject([{ title: "Renamed", turnCount: 2 }]);
  // Opened while something else is changed.
  const opening = store.open(id);
  store.setFields(id, { archived: true }, true);
  expect(await opening).toMatchObject({ title: "Renamed", archived: true, turns: [{}, {}] });
  expect(store.get(id).agent).toBeUndefined();
  expect(await open().open(id)).toEqual(store.get(id));
});

test("while an answer streams, only what is new in it is written", async () => {
  const clock = new ManualClock();
  const store = open(clock);
  const chat = store.create({ status: "idle" });
  const long: TurnItem = { id: "long", type: "agentMessage", text: "x".repeat(100_000) };
  chat.turns = [turnOf("old", { items: [long] })];
  store.changed(chat);
  await store.flush();
  const before = readFileSync(chatFile(chat.id));

  const answer: TurnItem = { id: "answer", type: "agentMessage", text: "" };
  const turn = turnOf("new", { status: "inProgress", items: [{ ...long }, answer] });
  chat.turns.push(turn);
  chat.status = "running";
  store.changed(chat, true, true, { turn });
  for (const word of ["It ", "is ", "done."]) {
    answer.text += word;
    store.changed(chat, false, true, { turn, items: [answer] });
    await clock.pass(500);
    await expect.poll(async () => (await savedTexts(chat.id))[1]).toEqual([long.text, answer.text]);
  }
  // Whoever takes an item out names the turn alone.
  turn.items = [answer];
  turn.id = "renamed";
  store.changed(chat, true, true, { turn });
  expect(await savedTexts(chat.id)).toEqual([[long.text], ["It is done."]]);
  expect(store.summary(chat.id)?.lastWords).toBe("It is done.");
  expect(readFileSync(chatFile(chat.id))).toEqual(before);
  const sizes = readdirSync(at("chats", chat.id)).map(
    (name) => statSync(at("chats", chat.id, name)).size,
  );
  expect(Math.max(...sizes)).toBeLessThan(110_000);

  await store.stop();
  expect([readdirSync(at("chats", chat.id)), readdirSync(root)]).toEqual([
    ["chat.json"],
    ["chats", "chats.json"],
  ]);
  expect(readJson(chatFile(chat.id)).turns).toHaveLength(2);
});

test("a turn that was taken out and put back is there again, also after a crash", async () => {
  const store = open();
  const chat = store.create({});
  const turns = ["one", "two", "three"].map((id) => turnOf(id));
  for (const present of [turns, turns.slice(2), turns]) {
    chat.turns = [...present];
    store.changed(chat, true);
  }
  expect((await open().open(chat.id)).turns).toEqual(turns);
  await store.stop();
});

test("changes are written together after half a second, or at once, and times always rise", async () => {
  const clock = new ManualClock();
  const store = open(clock);
  const [first, second] = [store.create({}), store.create({})];
  expect(second.createdAt > first.createdAt).toBe(true);
  first.title = "Later";
  store.changed(first);
  expect(open().summary(first.id)?.title).toBe("New chat");
  await clock.pass(500);
  await expect.poll(() => open().summary(first.id)?.title).toBe("Later");

  second.title = "Now";
  store.changed(second, true, false);
  expect(
    open()
      .summaries()
      .map(({ title }) => title),
  ).toEqual(["Later", "Now"]);
  expect([store.revision(first.id), store.revision(second.id)]).toEqual([1, 1]);
  await store.stop();
  expect(clock.pending).toBe(0);
});

test("after a crash the list tells no more of a chat than its files have", async () => {
  const store = open();
  const chat = store.create({});
  let changing: NodeJS.Immediate | undefined;
  const change = () => {
    chat.turns.push(turnOf(`${chat.turns.length}`));
    store.changed(chat);
    changing = setImmediate(change);
  };
  change();
  await store.flush();
  clearImmediate(changing);
  const next = open();
  const [listed] = next.summaries();
  expect(listed?.turnCount).toBe((await next.open(chat.id)).turns.length);
  await store.stop();
});

test("a chat whose newest lines can't be read stays in the list, and holds up no start", async () => {
  const id = await saveChat();
  const store = open();
  const chat = await store.open(id);
  store.changed(Object.assign(chat, { title: "Changed" }), true);
  const [lines = ""] = readdirSync(at("chats", id)).filter((name) => name.endsWith(".jsonl"));
  rmSync(at("chats", id, lines));
  mkdirSync(at("chats", id, lines));
  const next = open();
  expect(next.summaries()).toMatchObject([{ id, turnCount: 2 }]);
  expect(problems).toHaveLength(1);
  await expect(next.open(id)).rejects.toThrow("Couldn’t open this chat’s history.");
});

test("a chat that can't be saved is reported, tried again, and holds up no other", async () => {
  const clock = new ManualClock();
  const store = open(clock);
  const [blocked, free] = [store.create({}), store.create({})];
  rmSync(at("chats", blocked.id), { recursive: true });
  writeFileSync(at("chats", blocked.id), "in the way");
  for (const chat of [blocked, free]) store.changed(Object.assign(chat, { title: "Changed" }));
  await clock.pass(500);
  await expect.poll(() => problems.length).toBeGreaterThan(0);
  expect(() => store.changed(blocked, true)).toThrow("EEXIST");
  await expect(store.flush()).rejects.toThrow("EEXIST");
  expect(readJson(chatFile(free.id)).title).toBe("Changed");
  rmSync(at("chats", blocked.id));
  await clock.pass(5000);
  await expect.poll(() => existsSync(chatFile(blocked.id))).toBe(true);
  await store.stop();
  expect([readJson(chatFile(blocked.id)).title, clock.pending]).toEqual(["Changed", 0]);
});

test("a deleted chat leaves what chats copied from it still need, and doesn't come back", async () => {
  const store = open();
  const source = store.create({});
  const attachments = at("chats", source.id, "attachments");
  mkdirSync(attachments);
  const copy = store.create({ inheritedAttachmentRoots: [attachments] });
  store.changed(source);
  const saving = store.flush();
  store.delete(source.id);
  await saving;
  expect(readdirSync(at("chats", source.id))).toEqual(["attachments"]);
  expect(() => store.changed(source)).toThrow("Chat not found.");
  expect(
    open()
      .summaries()
      .map(({ id }) => id),
  ).toEqual([copy.id]);
  store.delete(copy.id);
  expect([open().summaries(true), readdirSync(at("chats"))]).toEqual([[], [source.id]]);
});

test("an index of whole chats becomes one file for each chat, and a copy of it keeps all but deleted chats", async () => {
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
  await removeFromOldForm(root, [{ id: idOf(1) }]);
  expect(readJson(at("chats.v1.backup.json"))).toEqual({
    version: 1,
    chats: [{ id: "?" }, chats[1]],
  });
});

describe("damage is kept and reported", () => {
  const sound = '{"version":2,"chats":[]}';
  test.each<[string, () => void]>([
    ["damaged and holds the chats", () => writeFileSync(at("chats.json"), '"chats":[{"turns":[')],
    ["of another version", () => writeFileSync(at("chats.json"), sound.replace("2", "3"))],
    ["a folder", () => mkdirSync(at("chats.json"))],
    ["a link to a missing disk", () => symlinkSync(at("missing"), at("chats.json"))],
  ])("an index that is %s is kept aside, and its chats are found", async (_name, damage) => {
    const id = await saveChat();
    rmSync(at("chats.json"));
    damage();
    expect(open().summaries()).toMatchObject([{ id }]);
    expect(problems).toEqual([expect.any(DamagedFileError)]);
    const [kept] = problems as [DamagedFileError];
    expect(lstatSync(kept.keptAs, { throwIfNoEntry: false })).toBeDefined();
  });

  test.each<[string, (index: string, id: string) => string]>([
    ["has a damaged field", (index) => index.replaceAll('"updatedAt"', '"updatedBt"')],
    ["names another chat", (index, id) => index.replace(id, id.replace(/.$/, "0"))],
    ["names no chat", (index, id) => index.replace(id, id.replace(/^./, "?"))],
    ["has lost its end", (index) => index.slice(0, -20)],
    ["has lost its beginning", (index) => index.slice(1)],
    ["has lost its version", (index) => index.replace("version", "vershon")],
    ["lacks a chat that somebody else added", () => sound],
  ])("a chat is found by its folder when the index %s", async (_name, damage) => {
    const ids = [await saveChat(), await saveChat()];
    const damaged = damage(readFileSync(at("chats.json"), "utf8"), ids[1] ?? "");
    writeFileSync(at("chats.json"), damaged);
    const store = open();
    expect(
      store
        .summaries()
        .map(({ id }) => id)
        .toSorted(),
    ).toEqual(ids.toSorted());
    const copies = readdirSync(root).filter((name) => name.includes("damaged"));
    expect([copies.length, problems.length].every((count) => count === copies.length)).toBe(true);
    for (const name of copies) expect(readFileSync(at(name), "utf8")).toBe(damaged);
  });

  test.each([
    ["cut", (text: string) => text.slice(0, -9)],
    ["of another chat", (text: string) => text.replace('"id":"', '"id":"x')],
    ["without its turns", (text: string) => text.replace('"turns"', '"turnt"')],
    ["with a damaged turn", (text: string) => text.replace('"items"', '"itemz"')],
  ])("a chat file %s stays as it is", async (_name, damage) => {
    const id = await saveChat();
    const damaged = damage(readFileSync(chatFile(id), "utf8"));
    writeFileSync(chatFile(id), damaged);
    const store = open();
    await expect(store.open(id)).rejects.toThrow("Your existing data was kept safe.");
    store.create({});
    await store.flush();
    expect(readFileSync(chatFile(id), "utf8")).toBe(damaged);
    expect(store.summaries()).toHaveLength(2);
  });
});
