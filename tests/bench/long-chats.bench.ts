import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { WorkspaceSearch } from "../../main/workbench/chats/search/workspace-search.ts";
import { type Benchmark, medianTime, middleOf, watchPauses } from "./benchmark.ts";

const megabyte = 1_000_000;
const sentence = "The agent wrote the “report” and moved its files to the folder of the project. ";
const folder = mkdtempSync(join(tmpdir(), "long-chats-bench-"));
process.once("exit", () => rmSync(folder, { recursive: true, force: true }));

/** A turn of 25 KB, half of it tool output. */
function makeTurn(id: string): TurnRecord {
  const items = [
    { id: "question", type: "userMessage", text: sentence },
    { id: "command", type: "commandExecution", aggregatedOutput: `${sentence}\n`.repeat(150) },
    { id: "answer", type: "agentMessage", text: sentence.repeat(150) },
  ];
  return { id, status: "completed", startedAt: "2026-01-01T00:00:00.000Z", items };
}

function openStore(): ChatStore {
  return new ChatStore(folder, {
    onProblem: (error) => {
      throw error;
    },
  });
}

/** A chat of this size, on disk alone. */
async function saveLongChat(megabytes: number): Promise<string> {
  const store = openStore();
  const chat = store.create({ title: `${megabytes} MB` });
  const count = (megabytes * megabyte) / JSON.stringify(makeTurn("1")).length;
  for (let number = 0; number < count; number += 1) chat.turns.push(makeTurn(`${number}`));
  store.changed(chat);
  await store.stop();
  return chat.id;
}

const ids = new Map([
  [5, await saveLongChat(5)],
  [50, await saveLongChat(50)],
]);
const idOf = (megabytes: number) => ids.get(megabytes) ?? "";

async function openChat(megabytes: number): Promise<{ store: ChatStore; chat: ChatRecord }> {
  const store = openStore();
  return { store, chat: await store.open(idOf(megabytes)) };
}

/** An answer of 100 words a second, with a new command every now and then. */
async function stream(): Promise<number> {
  const { store, chat } = await openChat(5);
  const turn: TurnRecord = { ...makeTurn("new"), status: "inProgress" };
  chat.turns.push(turn);
  chat.status = "running";
  store.changed(chat, true, true, { turn });
  const longestPause = watchPauses();
  let answer: TurnItem = { id: "1", type: "agentMessage", text: "" };
  for (let word = 0; word < 200; word += 1) {
    if (word % 50 === 0) turn.items.push((answer = { ...answer, id: `${word}`, text: "" }));
    answer.text += sentence;
    store.changed(chat, false, true, { turn, items: [answer] });
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  chat.status = "idle";
  turn.status = "completed";
  store.changed(chat, true, true, { turn, items: [] });
  await store.stop();
  const pause = longestPause();
  chat.turns.pop();
  store.changed(chat);
  await store.stop();
  return pause;
}

/** Looks for a word that no chat has. */
async function searchInVain(): Promise<number> {
  const search = new WorkspaceSearch(openStore(), { list: () => [] });
  const longestPause = watchPauses();
  await search.query("nowhere");
  return longestPause();
}

const pause = (what: string, measure: () => Promise<number>): Benchmark => ({
  what: `${what}: longest pause`,
  against: "one frame, 16 ms",
  aim: 1,
  measure: async () => ({ ours: await middleOf(measure), theirs: 16 }),
});

async function pauseOf(work: () => Promise<unknown>): Promise<number> {
  const longestPause = watchPauses();
  await work();
  return longestPause();
}

const ofSize = (megabytes: number): Benchmark[] => [
  {
    what: `open a chat of ${megabytes} MB`,
    against: "JSON.parse of the same text",
    aim: 2,
    measure: async () => {
      const text = Buffer.from(JSON.stringify((await openChat(megabytes)).chat));
      return {
        ours: await medianTime(5, () => openChat(megabytes)),
        theirs: await medianTime(5, () => JSON.parse(text.toString())),
      };
    },
  },
  {
    what: `save a chat of ${megabytes} MB`,
    against: "JSON.stringify of the same record",
    aim: 2,
    measure: async () => {
      const { store, chat } = await openChat(megabytes);
      const save = async () => {
        store.changed(chat);
        await store.flush();
      };
      return {
        ours: await medianTime(5, save),
        theirs: await medianTime(5, () => JSON.stringify(chat)),
      };
    },
  },
  pause(`open a chat of ${megabytes} MB`, () => pauseOf(() => openChat(megabytes))),
  pause(`save a chat of ${megabytes} MB`, async () => {
    const { store, chat } = await openChat(megabytes);
    return pauseOf(async () => {
      store.changed(chat, true);
      await store.flush();
    });
  }),
];

export default [
  ...ofSize(5),
  ...ofSize(50),
  pause("an answer in a chat of 5 MB", stream),
  pause("search 55 MB in two chats for a missing word", searchInVain),
] satisfies Benchmark[];
