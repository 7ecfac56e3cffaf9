import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { SearchOptions } from "@zundra/protocol/records/search";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { ManualClock } from "../../../../tests/doubles/manual-clock.ts";
import { ChatStore } from "../chat-store.ts";
import { searchTerms } from "@zundra/protocol/chat-search/search-ranking";
import { WorkspaceSearch } from "./workspace-search.ts";

let root: string;
let projects: ProjectRecord[];
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "search-"));
  projects = [{ id: "p", name: "Garden", cwd: "/garden", createdAt: "2026-01-01" }];
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const open = () =>
  new ChatStore(root, {
    onProblem: (error) => {
      throw error;
    },
    clock: new ManualClock(),
  });

async function addChat(title: string, items: TurnItem[], fields = {}): Promise<string> {
  const store = open();
  const chat = store.create({});
  const turns = [{ id: "t", status: "completed" as const, startedAt: "", items }];
  store.changed(Object.assign(chat, { title, turns, ...fields }));
  await store.stop();
  return chat.id;
}

/** Searches after a restart, when the chats are only on disk. */
const find = (query: string, options?: SearchOptions) =>
  new WorkspaceSearch(open(), { list: () => projects }).query(query, options);
const titlesOf = async (query: string, options?: SearchOptions) =>
  (await find(query, options)).results.map(({ kind, title }) => `${kind} ${title}`);

const say = (text: string, type = "agentMessage"): TurnItem => ({ id: "m", type, text });

test("names count more than texts, and what matches better comes first", async () => {
  await addChat("Tulips", [say("Plant them in autumn")]);
  await addChat("Roses", [say("Not like tulips")]);
  await addChat("Old tulips", [], { archived: true });
  expect(await titlesOf("TULIPS")).toEqual(["chat Tulips", "message Roses"]);
  expect(await titlesOf("tulips", { includeArchived: true })).toContain("chat Old tulips");
  expect(await titlesOf('"plant them" tulips')).toEqual([]);
  expect(await find("tulips", { kind: "project" })).toMatchObject({
    total: 0,
    counts: { chat: 1, message: 1 },
  });
});

test.each([
  ["in another case and script", "CAFÉ", "cafe\u0301"],
  ["in full-width letters", "abc", "see ＡＢＣ"],
  ["in a formula", "co2", "less CO₂"],
  ["across a link", '"the report"', "Read the [report](file:///tmp/report)"],
  ["in a file name that a link encodes", "übersicht.pdf", "[x](file:///a/%C3%9Cbersicht.pdf)"],
  ["in a language without spaces", "报告", "这是报告。"],
])("finds words %s", async (_name, query, text) => {
  await addChat("Chat", [say(text)]);
  expect((await find(query)).total).toBe(1);
});

test("finds files that were attached or delivered, each once, and nothing that only tools saw", async () => {
  const attachment = {
    id: "a",
    name: "plan.pdf",
    path: "/plan.pdf",
    kind: "file" as const,
    size: 1,
  };
  const tool = { id: "t", type: "commandExecution", aggregatedOutput: "plan.pdf" };
  const delivered = "[Plan](sandbox:/x/plan.pdf) [Old](file:///plan.pdf?v=1)";
  await addChat("Chat", [
    { ...say("", "userMessage"), attachments: [attachment] },
    tool,
    say(delivered),
  ]);
  expect(await titlesOf("plan.pdf")).toEqual(["attachment plan.pdf"]);
});

test("without a query it lists chats, recent files and projects, but no unused chat", async () => {
  open().create({});
  const attachment = { id: "a", name: "a.txt", path: "/a.txt", kind: "file" as const, size: 1 };
  await addChat("Used", [{ ...say("Hello", "userMessage"), attachments: [attachment] }]);
  expect(await titlesOf("")).toEqual(["chat Used", "attachment a.txt", "project Garden"]);
  expect(await titlesOf("", { agent: "codex" })).toEqual([]);
});

test("a chat of an archived project counts as archived, and an unreadable one is told", async () => {
  await addChat("Beds", [], { scope: "folder", cwd: "/garden", module: "code" });
  expect((await find("beds")).results[0]).toMatchObject({ projectId: "p", snippet: "Garden" });
  projects = projects.map((project) => ({ ...project, state: "archived" }));
  expect(await titlesOf("beds")).toEqual([]);
  const id = await addChat("Damaged", [say("text")]);
  const path = join(root, "chats", id, "chat.json");
  writeFileSync(path, readFileSync(path).subarray(0, -4));
  expect(await find("damaged")).toMatchObject({ total: 1, incomplete: 1 });
});

test("pages are bounded, and a snippet shows the place", async () => {
  await addChat("Long", [say(`${"before ".repeat(20)}needle${" after".repeat(50)}`)]);
  for (let count = 0; count < 3; count += 1) await addChat("needle", []);
  const first = await find("needle", { limit: 0 });
  expect([first.results.length, first.total]).toEqual([1, 4]);
  const [last] = (await find("needle", { offset: 3, limit: 500 })).results;
  expect(last?.snippet).toMatch(/^….{55}needle.{139}…$/);
});

test("names are found before the texts of other chats are read, and more is told as it is found", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  await addChat("Garden beds", [say("Nothing")]);
  for (let count = 0; count < 3; count += 1) await addChat("Chat", [say("The garden")]);
  const store = open();
  const read = vi.spyOn(store, "peek").mockImplementation(async (...asked) => {
    vi.advanceTimersByTime(60);
    return ChatStore.prototype.peek.apply(store, asked);
  });
  const told: [number, string[]][] = [];
  const search = new WorkspaceSearch(store, { list: () => projects });
  await search.query("garden", {}, undefined, ({ results }) =>
    told.push([read.mock.calls.length, results.map(({ title }) => title)]),
  );
  const names = ["Garden", "Garden beds"];
  expect(told).toEqual([
    [2, [...names, "Chat", "Chat"]],
    [4, [...names, "Chat", "Chat", "Chat"]],
  ]);
});

test("refuses what is no search, and ends when it is cancelled", async () => {
  expect(searchTerms(`"a b" c C ${"x ".repeat(3)}`)).toEqual(["a b", "c", "x"]);
  await expect(find("x".repeat(513))).rejects.toThrow("at most 512 characters");
  await expect(find("x", { kind: "all" as "chat" })).rejects.toThrow("Invalid search category.");
  await addChat("Chat", []);
  const search = new WorkspaceSearch(open(), { list: () => [] });
  await expect(search.query("x", {}, AbortSignal.abort(new Error("Newer")))).rejects.toThrow(
    "Newer",
  );
});
