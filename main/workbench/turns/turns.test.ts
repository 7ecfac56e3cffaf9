import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ScriptedTurn, ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import { fingerprintOf } from "./message.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
let chatId: string;

beforeEach(() => {
  agent = new ScriptedRuntime();
  bench = testWorkbench(agent);
  chatId = bench.workbench.chats.create().id;
});
afterEach(() => bench.close());

const send = (text: string, more = {}) => bench.workbench.turns.send(chatId, { text, ...more });
const chat = () => bench.workbench.store.get(chatId);
const ended = () => bench.workbench.turns.running(chatId)?.ended;
const texts = ({ items }: TurnRecord) => items.map(({ type, text }) => `${type}: ${text}`);
const told = (type: string) => bench.events.filter((event) => event.type === type);

/** Lets the next turns run until the test ends them. */
function playByHand(): () => ScriptedTurn {
  agent.play = () => new Promise(() => undefined);
  return () => agent.turns.get(chatId)!;
}

test("a message becomes a turn, and the agent's events fill it", async () => {
  agent.play = (turn) => {
    turn.item({ id: "r", type: "reasoning", status: "inProgress", summary: [] });
    turn.tell({ type: "delta", itemId: "r", kind: "reasoning", delta: "Hm", index: 1 });
    turn.tell({ type: "delta", itemId: "unknown", kind: "text", delta: "lost" });
    turn.item({ id: "h", type: "collaborationAgent", status: "inProgress" });
    turn.tell({ type: "item", in: "h", item: { id: "i", type: "commandExecution" } });
    turn.tell({ type: "delta", in: "h", itemId: "i", kind: "output", delta: "ok" });
    turn.say("Hel", "lo!");
    turn.tell({ type: "usage", usage: { inputTokens: 7, outputTokens: 2 } });
    turn.end();
    turn.say("Too late");
  };
  const { turn } = await send("Hi there");
  await ended();
  expect(texts(turn)).toEqual([
    "userMessage: Hi there",
    "reasoning: undefined",
    "collaborationAgent: undefined",
    "agentMessage: Hello!",
  ]);
  expect(turn.items[1]).toMatchObject({ status: "completed", summary: ["", "Hm"] });
  expect(turn.items[2]?.items).toMatchObject([{ id: "i", aggregatedOutput: "ok" }]);
  expect(turn).toMatchObject({ status: "completed", usage: { reported: { inputTokens: 7 } } });
  expect(chat()).toMatchObject({ status: "idle", title: "Hi there", automaticTitle: true });
});

test("Zundra's own agent starts before the first message, but not beside a turn or for other agents", async () => {
  let starts = 0;
  Object.assign(agent, { warm: async () => void (starts += 1) });
  const { turns } = bench.workbench;
  await turns.warmChat(chatId);
  expect(starts).toBe(1);
  playByHand();
  await send("Go");
  await turns.warmChat(chatId);
  await turns.warmChat("unknown");
  const other = bench.workbench.chats.create({ agent: "codex", model: "gpt-5.5" });
  await turns.warmChat(other.id);
  expect(starts).toBe(1);
});

test("a command for Zundra's own agent reaches it as its prompt, and another agent as typed", async () => {
  const { turn } = await send("/clarify a shop");
  await ended();
  Object.assign(chat(), { agent: "codex", model: "gpt-5.5" });
  await send("/clarify a shop");
  expect(agent.inputs.map(({ prompt }) => prompt)).toEqual([
    expect.stringMatching(/^Interview me [^]*\n\na shop$/),
    "/clarify a shop",
  ]);
  expect(turn.items[0]).toMatchObject({ displayText: "a shop" });
});

test("a turn ends only when its files are on record, and then all at once", async () => {
  agent.play = (turn) => {
    turn.item({ type: "commandExecution", command: "make", status: "completed" });
    writeFileSync(join(turn.input.cwd, "new.txt"), "hello\n");
  };
  const { turn } = await send("Write");
  bench.workbench.turns.onEnded(() => expect(bench.workbench.turns.isBusy(chatId)).toBe(false));
  await ended();
  expect(turn.checkpoint?.files).toMatchObject([{ relativePath: "new.txt", kind: "add" }]);
  const last = told("chat-updated").at(-1);
  expect(last).toMatchObject({ chat: { status: "idle" }, turn: { status: "completed" } });
});

test("one message gives one turn, however often it is sent", async () => {
  const clientMessageId = "0a0b0c0d-0000-4000-8000-000000000001";
  const both = await Promise.all([
    send("Once", { clientMessageId }),
    send("Once", { clientMessageId }),
  ]);
  expect(both[0]).toEqual(both[1]);
  await expect(send("Twice", { clientMessageId })).rejects.toThrow("Submission changed.");
  await ended();
  await send("Once", { clientMessageId });
  expect(chat().turns).toHaveLength(1);
  const { turns } = bench.workbench;
  expect(await turns.submissionStatus(chatId, clientMessageId)).toBe("accepted");
  expect(await turns.submissionStatus(chatId, clientMessageId.replace("1", "2"))).toBe("absent");
  expect(fingerprintOf({ text: "Hello" })).toBe(
    "600b21df4d4911e353b42175a4768d6419428ffdef2bd0fc78919eec030b0b4f",
  );
});

test.each([
  ["nothing", " ", {}, "Write a message or attach a file."],
  ["a plan of nothing", "", { workflowKind: "plan" }, "Write a message or attach a file."],
  ["too much", "x".repeat(200_001), {}, "That message is too long."],
  ["an odd id", "Hi", { clientMessageId: "ABC" }, "Invalid submission ID."],
  ["an unknown model", "Hi", { model: "gpt" }, "Choose an available Zundra model for this turn."],
])("refuses %s and leaves the chat as it was", async (_what, text, more, refusal) => {
  const before = structuredClone(await bench.workbench.store.open(chatId));
  await expect(send(text, more)).rejects.toThrow(refusal);
  expect(chat()).toEqual(before);
});

test("a review needs no words, and 200,000 characters pass", async () => {
  const { turn } = await send("", { workflowKind: "review" });
  expect(turn.items[0]).toMatchObject({ displayText: "Review changes" });
  expect(agent.inputs[0]).toMatchObject({ readOnly: true, workflowKind: "review" });
  await ended();
  await send("x".repeat(200_000));
});

test("a chat whose folder is gone takes no message until the folder is back", async () => {
  const cwd = join(bench.root, "garden");
  mkdirSync(cwd);
  chatId = bench.workbench.chats.create({ scope: "folder", cwd }).id;
  rmSync(cwd, { recursive: true });
  await expect(send("Dig")).rejects.toThrow("[zundra:git-folder]");
  mkdirSync(cwd);
  await send("Dig");
  expect(chat().turns).toHaveLength(1);
});

test("a busy chat takes no second message", async () => {
  const turn = playByHand();
  await send("First");
  await expect(send("Second")).rejects.toThrow("This chat is still working.");
  turn().end();
  await ended();
  expect(chat().turns).toHaveLength(1);
});

test("an agent that can't begin leaves a failed turn, and the chat goes on", async () => {
  agent.prepare = () => Promise.reject(new Error("Set up the agent first."));
  await expect(send("Hi")).rejects.toThrow("Set up the agent first.");
  expect(chat()).toMatchObject({
    status: "error",
    turns: [{ status: "failed", error: "Set up the agent first." }],
  });
  agent.prepare = async () => ({});
  await send("Again");
  expect(agent.inputs[0]?.context).toContain("Hi");
});

test("a stop ends the turn at every moment", async () => {
  const { steering } = bench.workbench;
  const turn = playByHand();
  await send("Running");
  turn().item({ type: "agentMessage", text: "Well", status: "inProgress" });
  await steering.interrupt(chatId);
  expect(chat().turns[0]).toMatchObject({
    status: "interrupted",
    items: [{}, { status: "interrupted" }],
  });

  agent.prepare = () => new Promise(() => undefined);
  const starting = send("Starting");
  await expect.poll(() => chat().turns.length).toBe(2);
  await steering.interrupt(chatId);
  expect((await starting).turn.status).toBe("interrupted");

  const opening = send("Opening");
  await steering.interrupt(chatId);
  expect((await opening).turn.status).toBe("interrupted");
  expect(chat().status).toBe("idle");
  expect(agent.inputs).toHaveLength(1);
});

test("a further message waits for a turn that has just begun, unless that is stopped", async () => {
  const { steering, turns } = bench.workbench;
  const turn = playByHand();
  for (const isStopped of [false, true]) {
    agent.prepare = () => (isStopped ? new Promise(() => undefined) : sleep(100, agent.readiness));
    const sent = send("First");
    await expect.poll(() => turns.running(chatId) !== undefined).toBe(true);
    const steered = steering.steer(chatId, "And this").then(
      () => turn().steered,
      ({ message }: Error) => message,
    );
    await sleep(1);
    if (isStopped) await steering.interrupt(chatId);
    await sent;
    const stopped = "The response was interrupted, so your message was not added.";
    expect(await steered).toEqual(isStopped ? stopped : ["And this"]);
    await steering.interrupt(chatId);
  }
  expect(chat().turns.map(texts)).toEqual([
    ["userMessage: First", "userMessage: And this"],
    ["userMessage: First"],
  ]);
});

test("a queued message with a file doesn't join the running turn, which would lose the file", async () => {
  const { files, queue, steering } = bench.workbench;
  const plan = { name: "plan.txt", bytes: Buffer.from("Plan") };
  const attachments = await files.attachments.attach(chatId, [plan]);
  playByHand();
  await send("First");
  const { id } = queue.enqueue({ chatId, text: "And this", attachments });
  await expect(steering.steerQueued(chatId, id)).rejects.toThrow("queue");
  expect(queue.state(chatId).items).toMatchObject([{ id, attachments }]);
});

test("what was added to a turn that was stopped reaches the agent with the next message", async () => {
  const { steering } = bench.workbench;
  playByHand();
  await send("First");
  await steering.steer(chatId, "Never touch the database");
  await steering.interrupt(chatId);
  await send("Go on please");
  expect(agent.inputs[1]?.context).toContain("Never touch the database");
});

test("a turn that ended with the program says so, whether that was closed or killed", async () => {
  playByHand();
  await send("First");
  await bench.workbench.steering.interrupt(chatId);
  await send("Second");
  await bench.workbench.ending.stop({ withProgram: true });
  expect(chat().turns.map((turn) => turn.endedWithProgram)).toEqual([undefined, true]);
  await send("Third");
  const next = bench.restart();
  expect((await next.workbench.store.open(chatId)).turns[2]).toMatchObject({
    status: "interrupted",
    endedWithProgram: true,
  });
  await next.workbench.ending.stop();
});

test("an agent that lies about its end can't keep the chat", async () => {
  playByHand();
  agent.cancel = async () => undefined;
  await send("Hi");
  await bench.workbench.steering.interrupt(chatId);
  expect(chat()).toMatchObject({ status: "idle", turns: [{ status: "interrupted" }] });

  agent.send = () => new Promise(() => undefined);
  const isWithAgent = () => bench.workbench.turns.running(chatId)?.isWithAgent;
  const sent = send("Never begins");
  await expect.poll(isWithAgent).toBe(true);
  await bench.workbench.steering.interrupt(chatId);
  await sent;
  agent.cancel = () => Promise.reject(new Error("It goes on."));
  void send("Can't be stopped");
  await expect.poll(isWithAgent).toBe(true);
  await expect(bench.workbench.steering.interrupt(chatId)).rejects.toThrow("It goes on.");
  expect(chat().status).toBe("running");
});

test("an answer that begins anew drops what was unfinished", async () => {
  const turn = playByHand();
  await send("Hi");
  turn().item({ id: "a", type: "agentMessage", text: "Half an ans", status: "inProgress" });
  turn().tell({ type: "recovery", recovery: "retrying" });
  expect(chat().turns[0]).toMatchObject({ retry: "Retrying", items: [{ type: "userMessage" }] });
  turn().say("A whole one");
  expect(chat().turns[0]?.retry).toBeUndefined();
});

test("streamed text is told as it grows, joined within 35 ms", async () => {
  const turn = playByHand();
  await send("Hi");
  await expect.poll(() => told("turn-changed").length).toBe(1);
  turn().item({ id: "a", type: "agentMessage", text: "A", status: "inProgress" });
  await expect.poll(() => told("turn-changed").length).toBe(2);
  for (const delta of ["B", "C"]) turn().tell({ type: "delta", itemId: "a", kind: "text", delta });
  await expect.poll(() => told("turn-changed").length).toBe(3);
  expect(told("turn-changed").at(-1)).toEqual({
    type: "turn-changed",
    chatId,
    order: expect.any(Number),
    turnId: chat().turns[0]?.id,
    grown: [{ id: "a", field: "text", at: 1, text: "BC" }],
  });
});
