import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import Database from "libsql";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { WorkspaceSearch } from "../../main/workbench/chats/search/workspace-search.ts";
import { CheckpointStore } from "../../main/workbench/checkpoints/checkpoint-store.ts";
import { type Benchmark, medianTime, middleOf, watchPauses } from "./benchmark.ts";

const chatCount = 5000;
const saveCount = 200;
const fileCount = 5000;
const columns =
  "id,threadId,title,createdAt,updatedAt,archived,status,agent,model,effort,scope,cwd,permission,module,agentSessions,turnCount";

const folder = mkdtempSync(join(tmpdir(), "chats-bench-"));
process.once("exit", () => rmSync(folder, { recursive: true, force: true }));

const prose = "The agent wrote the “report” and moved its files to the folder of the project. ";
const say = (type: string, length: number, end = "") => ({
  id: type,
  type,
  text: prose.repeat(length) + end,
});

/** A chat of 18 KB, a third of it tool output. */
function makeChat(number: number): ChatRecord {
  const time = new Date(Date.UTC(2026, 0, 1) + number * 60_000).toISOString();
  const items = [
    say("userMessage", 2),
    { ...say("commandExecution", 0), aggregatedOutput: prose.repeat(15) },
    say("agentMessage", 24, `Number ${number}.`),
  ];
  return {
    id: `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`,
    threadId: null,
    title: `Conversation ${number}`,
    createdAt: time,
    updatedAt: time,
    archived: false,
    status: "idle",
    agent: "zundra",
    model: "gemini-4-hydrogen",
    effort: "high",
    scope: "scratch",
    cwd: `/home/user/.zundra/workspaces/2026-01-01-${number}`,
    permission: "ask",
    module: "work",
    agentSessions: { "zundra-acp": { sessionId: time, seenTurns: 5 } },
    turns: [1, 2, 3, 4, 5].map((id) => ({
      id: `${id}`,
      status: "completed",
      startedAt: time,
      items,
    })),
  };
}

/** The same chats as our files, as the store would leave them, and in a database. */
function writeChats(): void {
  const database = new Database(join(folder, "chats.db"));
  database.exec(`create table chats (${columns}, json)`);
  database.exec("create unique index byId on chats (id)");
  const marks = columns.replaceAll(/\w+/g, "?");
  const insert = database.prepare(`insert into chats values (${marks},?)`);
  database.exec("begin");
  const rows = Array.from({ length: chatCount }, (_, number) => {
    const { turns, ...fields } = makeChat(chatCount - number);
    const json = JSON.stringify({ ...fields, turns });
    mkdirSync(join(folder, "chats", fields.id), { recursive: true });
    writeFileSync(join(folder, "chats", fields.id, "chat.json"), json);
    const row: Record<string, unknown> = { ...fields, turnCount: turns.length };
    insert.run(...columns.split(",").map((name) => toColumn(row[name])), json);
    return row;
  });
  database.exec("commit");
  database.close();
  writeFileSync(join(folder, "chats.json"), JSON.stringify({ version: 2, chats: rows }));
}

function toColumn(value: unknown): unknown {
  if (typeof value === "boolean") return Number(value);
  return typeof value === "object" && value !== null ? JSON.stringify(value) : value;
}

function openStore(): ChatStore {
  return new ChatStore(folder, {
    onProblem: (error) => {
      throw error;
    },
  });
}

function listFromDatabase(): void {
  const database = new Database(join(folder, "chats.db"));
  database.prepare(`select ${columns} from chats order by updatedAt desc`).all();
  database.close();
}

/** Saves chats one after the other, and at last what the store has put off; milliseconds for one. */
async function saveChats(): Promise<number> {
  const store = openStore();
  const rows = store.summaries().slice(0, saveCount);
  const chats = await Promise.all(rows.map(({ id }) => store.open(id)));
  const start = performance.now();
  for (const chat of chats) store.changed(chat, true);
  await store.flush();
  return (performance.now() - start) / saveCount;
}

function saveToDatabase(): number {
  const database = new Database(join(folder, "chats.db"));
  database.exec("pragma synchronous = full");
  const update = database.prepare("update chats set updatedAt = ?, json = ? where id = ?");
  const chats = Array.from({ length: saveCount }, (_, number) => makeChat(number + 1));
  // It writes nothing where nothing changed.
  for (const chat of chats) chat.title = "Renamed";
  const start = performance.now();
  for (const chat of chats) update.run(chat.updatedAt, JSON.stringify(chat), chat.id);
  const time = (performance.now() - start) / saveCount;
  database.close();
  return time;
}

/** Looks for a word that every chat has. */
async function searchChats(): Promise<{ firstResults: number; longestPause: number }> {
  const search = new WorkspaceSearch(openStore(), { list: () => [] });
  let firstResults = Infinity;
  const longestPause = watchPauses();
  const start = performance.now();
  await search.query("report", {}, undefined, () => {
    firstResults = Math.min(firstResults, performance.now() - start);
  });
  firstResults = Math.min(firstResults, performance.now() - start);
  return { firstResults, longestPause: longestPause() };
}

function writeProject(): string {
  const project = join(folder, "project");
  for (let number = 0; number < fileCount; number += 1) {
    const place = join(project, `${number % 100}`);
    mkdirSync(place, { recursive: true });
    writeFileSync(join(place, `${number}.txt`), `${number}\n${prose.repeat(80)}`);
  }
  return project;
}

/** Begins the first turn in a folder, when everything in it has to be read and kept. */
async function beginTurn(project: string): Promise<number> {
  const root = mkdtempSync(join(folder, "checkpoints-"));
  const checkpoints = new CheckpointStore(root);
  const longestPause = watchPauses();
  await checkpoints.beginTurn("chat", project, "folder");
  return longestPause();
}

writeChats();

export default [
  {
    what: `start and list ${chatCount} chats`,
    against: "SQLite: open, select the same columns",
    aim: 1,
    measure: async () => ({
      ours: await medianTime(9, () => openStore().summaries(true)),
      theirs: await medianTime(9, listFromDatabase),
    }),
  },
  {
    what: `save one of ${chatCount} chats`,
    against: "SQLite: one fully synced write",
    aim: 3,
    measure: async () => ({ ours: await saveChats(), theirs: saveToDatabase() }),
  },
  {
    what: `search ${chatCount} chats: first results`,
    against: "150 ms",
    aim: 1,
    measure: async () => ({
      ours: await middleOf(async () => (await searchChats()).firstResults),
      theirs: 150,
    }),
  },
  {
    what: `search ${chatCount} chats: longest pause`,
    against: "one frame, 16 ms",
    aim: 1,
    measure: async () => ({
      ours: await middleOf(async () => (await searchChats()).longestPause),
      theirs: 16,
    }),
  },
  {
    what: `begin a turn beside ${fileCount} files: longest pause`,
    against: "one frame, 16 ms",
    aim: 1,
    measure: async () => {
      const project = writeProject();
      return { ours: await middleOf(() => beginTurn(project)), theirs: 16 };
    },
  },
] satisfies Benchmark[];
