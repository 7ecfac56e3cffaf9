import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../../tests/doubles/test-workbench.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
let chat: ChatRecord;
let file: string;

beforeEach(async () => {
  agent = new ScriptedRuntime((turn) => {
    const { prompt } = turn.input;
    const command = `printf '${prompt}' > notes.txt`;
    turn.item({ type: "commandExecution", status: "completed", command });
    writeFileSync(file, prompt);
  });
  bench = testWorkbench(agent);
  chat = bench.workbench.chats.create();
  file = join(chat.cwd ?? "", "notes.txt");
  for (const text of ["one", "two", "three"]) await take(text);
});
afterEach(() => bench.close());

async function take(text: string): Promise<void> {
  await bench.workbench.turns.send(chat.id, { text });
  await bench.workbench.turns.running(chat.id)?.ended;
}

const fork = (options = {}) => bench.workbench.actions.fork(chat.id, options);
const second = () => ({ turnId: chat.turns[1]?.id });

test("a chat is copied, branched and cut back, with its files if that is wanted", async () => {
  chat.title = "Notes (branch) (copy)";
  expect(await fork()).toMatchObject({
    title: "Notes (copy)",
    turns: [{}, {}, {}],
    status: "idle",
  });
  expect(await fork(second())).toMatchObject({ title: "Notes (branch)", turns: [{}, {}] });
  expect(await fork({ turnId: chat.turns[2]?.id, restoreFiles: "check" })).toMatchObject({
    totalFiles: 0,
  });
  const check = { ...second(), before: true, restoreFiles: "check" };
  expect(await fork(check)).toMatchObject({ cleanCount: 1, hasConflicts: false });
  expect(readFileSync(file, "utf8")).toBe("three");

  const cut = await fork({ ...second(), before: true, inPlace: true, restoreFiles: "smart" });
  expect(cut).toMatchObject({ id: chat.id, turns: [{}], restoreResult: { restoredFilesCount: 1 } });
  expect(readFileSync(file, "utf8")).toBe("one");
  expect(chat.agentSessions).toBeUndefined();
  await take("four");
  expect(agent.inputs.at(-1)?.context).toContain("one");
  await expect(fork({ turnId: "gone" })).rejects.toThrow("no longer available");
});

test("after several retries, undo and redo lead through all answers, until the user writes on", async () => {
  const { actions, turns, queue } = bench.workbench;
  const shown = () => [
    chat.turns.map(({ items }) => items[0]?.text).join(),
    readFileSync(file, "utf8"),
  ];
  const session = chat.agentSessions;
  for (const text of ["drei", "tre"]) {
    await fork({ turnId: chat.turns[2]?.id, before: true, inPlace: true, restoreFiles: "smart" });
    await take(text);
  }
  expect(shown()).toEqual(["one,two,tre", "tre"]);
  await actions.bringBack(chat.id, "undo");
  expect(shown()).toEqual(["one,two,drei", "drei"]);
  await actions.bringBack(chat.id, "undo");
  expect([...shown(), chat.agentSessions]).toEqual(["one,two,three", "three", session]);
  await actions.bringBack(chat.id, "redo");
  await actions.bringBack(chat.id, "redo");
  expect(shown()).toEqual(["one,two,tre", "tre"]);

  queue.enqueueForDelivery({ chatId: chat.id, text: "queued" });
  await expect.poll(() => chat.turns.length).toBe(4);
  await turns.running(chat.id)?.ended;
  expect(chat.wayBack?.undo).toHaveLength(2);
  await take("four");
  expect(chat.wayBack).toBeUndefined();
  await expect(actions.bringBack(chat.id, "undo")).rejects.toThrow("nothing to bring back");
  const names = readdirSync(join(bench.workbench.store.directory, chat.id));
  expect(names.filter((name) => name.startsWith("chat.back-"))).toEqual([]);
});

test("what the user let be overwritten is there again after undo", async () => {
  const mine = file.replace("notes", "ideas");
  agent.play = (turn) => {
    turn.item({ type: "commandExecution", status: "completed", command: "make" });
    writeFileSync(file, "three, and mine");
    writeFileSync(mine, "mine");
  };
  await take("four");
  const cut = { turnId: chat.turns[3]?.id, before: true, inPlace: true };
  expect(await fork({ ...cut, restoreFiles: "check" })).toMatchObject({ conflictCount: 2 });
  await fork({ ...cut, restoreFiles: "force" });
  expect([readFileSync(file, "utf8"), existsSync(mine)]).toEqual(["three", false]);
  await bench.workbench.actions.bringBack(chat.id, "undo");
  expect([file, mine].map((path) => readFileSync(path, "utf8"))).toEqual([
    "three, and mine",
    "mine",
  ]);
});

test("undo stops the answer that took the old one's place, and what can't be merged comes back beside the newer file", async () => {
  const { actions, turns } = bench.workbench;
  await fork({ turnId: chat.turns[2]?.id, before: true, inPlace: true, restoreFiles: "smart" });
  writeFileSync(file, "mine");
  agent.play = () => new Promise(() => undefined);
  await turns.send(chat.id, { text: "again" });
  await actions.bringBack(chat.id, "undo");
  expect(bench.workbench.queue.state(chat.id).paused).toBe(false);
  expect(chat.turns.map(({ items }) => items[0]?.text)).toEqual(["one", "two", "three"]);
  expect(readFileSync(file, "utf8")).toBe("mine");
  expect(readFileSync(file.replace(".txt", " (1).txt"), "utf8")).toBe("three");
});

test("an agent shortens only what it has seen", async () => {
  const { actions } = bench.workbench;
  await actions.compact(chat.id);
  expect(agent.inputs.at(-1)?.prompt).toBe("/compact");
  await bench.workbench.turns.running(chat.id)?.ended;
  agent.readiness = { engineVersion: "2" };
  await expect(actions.compact(chat.id)).rejects.toThrow("Send a message with Zundra before");
});
