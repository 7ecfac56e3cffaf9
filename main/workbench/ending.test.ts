import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedRuntime } from "../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../tests/doubles/test-workbench.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
beforeEach(() => {
  agent = new ScriptedRuntime(() => new Promise(() => undefined));
  bench = testWorkbench(agent);
});
afterEach(() => bench.close());

async function begin(changes = {}) {
  const { chats, turns, store } = bench.workbench;
  const { id } = chats.create();
  Object.assign(store.get(id), changes);
  await turns.send(id, { text: "Hi" });
  return store.get(id);
}

test("a stop ends all turns on disk, and the program serves on", async () => {
  const { ending, queue, turns, goalRunner } = bench.workbench;
  const chat = await begin();
  agent.turns.get(chat.id)?.item({ type: "commandExecution", status: "inProgress" });
  goalRunner.begin(chat.id, { objective: "Be done" });
  queue.enqueueForDelivery({ chatId: chat.id, text: "Next" });
  const stops = [ending.stop(), ending.stop()];
  await expect(turns.send(chat.id, { text: "Now?" })).rejects.toThrow("Zundra is stopping.");
  await Promise.all(stops);
  expect(chat).toMatchObject({ status: "idle", turns: [{ status: "interrupted" }] });
  expect(queue.state(chat.id)).toMatchObject({ paused: true, items: [{ text: "Next" }] });

  const next = bench.restart();
  expect(await next.workbench.store.open(chat.id)).toMatchObject({
    turns: [{ status: "interrupted", items: [{}, { status: "interrupted" }] }],
  });
  await next.workbench.ending.stop();
  await turns.send(chat.id, { text: "Again" });
  expect(chat.turns).toHaveLength(2);
});

test.each([
  ["the user's own account", { agent: "codex", model: "gpt-5.5" }],
  ["the program's key", {}],
])("a message on %s that comes with the end begins nothing", async (_payer, changes) => {
  const { chats, store } = bench.workbench;
  const { id } = chats.create();
  Object.assign(store.get(id), changes);
  store.changed(store.get(id));
  await bench.workbench.ending.stop();
  const { turns, ending } = bench.restart().workbench;
  const sent = turns.send(id, { text: "Now?" });
  await Promise.all([ending.stop(), expect(sent).rejects.toThrow("Zundra is stopping.")]);
  expect(agent.inputs).toEqual([]);
});

test("a changed key ends what it paid for, and leaves the user's own accounts at work", async () => {
  const paid = await begin();
  const own = await begin({ agent: "codex", model: "gpt-5.5" });
  void agent.turns.get(own.id)?.ask("item/tool/requestApproval");
  await bench.workbench.ending.stopInference();
  expect([paid.status, own.status]).toEqual(["idle", "waiting"]);
  expect(bench.workbench.requests.pending()).toHaveLength(1);
});

test("an agent that can't be stopped is reported, and its turn ends all the same", async () => {
  const chat = await begin();
  agent.cancel = () => Promise.reject(new Error("It goes on."));
  const stop = agent.stop.bind(agent);
  agent.stop = () => Promise.reject(new Error("It is stuck."));
  await expect(bench.workbench.ending.stop()).rejects.toThrow("failed to stop cleanly");
  expect(chat.turns[0]?.status).toBe("interrupted");
  agent.stop = stop;
});
