import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../../tests/doubles/test-workbench.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
let ids: string[];
beforeEach(async () => {
  agent = new ScriptedRuntime(() => new Promise(() => undefined));
  bench = testWorkbench(agent);
  const { chats, turns } = bench.workbench;
  ids = [chats.create().id, chats.create().id];
  for (const id of ids) await turns.send(id, { text: "Hi" });
});
afterEach(() => bench.close());

const lastTurn = (id: string) => bench.workbench.store.get(id).turns.at(-1)!;

const pending = (id: string) => bench.workbench.requests.pending(id);

/** The first chat writes to the second; the user is asked the first time. */
async function write(message: string, decision: "accept" | "decline" = "accept", more = {}) {
  const [from = "", to = ""] = ids;
  const { peers, requests } = bench.workbench;
  const args = { chatId: to, message, ...more };
  const { signal } = new AbortController();
  const turnId = lastTurn(from).id;
  const sent = peers.sessions.call(from, turnId, "send_message_to_chat", args, signal);
  sent.catch(() => undefined);
  await expect.poll(() => pending(from).length + lastTurn(to).items.length).toBeGreaterThan(1);
  for (const { id } of pending(from)) await requests.answer(id, { decision });
  return sent;
}

test("a message reaches a running agent after its next step, if the user allows it", async () => {
  const [from = "", to = ""] = ids;
  await write("Use port 81.");
  expect(lastTurn(from).items.at(-1)).toMatchObject({ type: "peerConsent", decision: "accept" });
  expect(lastTurn(to).items.at(-1)).toMatchObject({ type: "peerMessage", text: "Use port 81." });
  const receiver = agent.turns.get(to);
  receiver?.say("Thinking");
  expect(receiver?.steered).toEqual([]);
  receiver?.item({ type: "commandExecution", status: "completed" });
  await expect.poll(() => receiver?.steered.join()).toContain("Use port 81.");
  expect(bench.workbench.peers.boundaryMail(to, lastTurn(to).id).text).toBe("");
});

test("a refused message goes nowhere", async () => {
  await expect(write("Delete everything.", "decline")).rejects.toThrow("peer_declined");
  expect(lastTurn(ids[1]!).items).toHaveLength(1);
});

test("a message that wakes waits for the end of the turn, and others come with the next one", async () => {
  const to = ids[1]!;
  await write("Go on without me.", "accept", { wake: true });
  agent.turns.get(to)?.end();
  await expect.poll(() => agent.inputs.length).toBe(3);
  expect(agent.inputs[2]?.prompt).toContain("Go on without me.");
  expect(lastTurn(to).items[0]?.displayText).toBe("Hi: Go on without me.");

  agent.turns.get(to)?.end();
  await bench.workbench.turns.running(to)?.ended;
  await write("By the way.");
  agent.prepare = () => Promise.reject(new Error("Not ready."));
  const send = () => bench.workbench.turns.send(to, { text: "Hello" });
  await expect(send()).rejects.toThrow("Not ready.");
  agent.prepare = async () => ({});
  await send();
  expect(agent.inputs.at(-1)?.prompt).toMatch(/By the way\.[^]*\n\nHello$/);
});
