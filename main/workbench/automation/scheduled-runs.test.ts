import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../../tests/doubles/test-workbench.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
let chatId: string;
beforeEach(() => {
  agent = new ScriptedRuntime(() => new Promise(() => undefined));
  bench = testWorkbench(agent);
  chatId = bench.workbench.chats.create().id;
});
afterEach(() => bench.close());

const chat = () => bench.workbench.store.get(chatId);
const lastRun = () => bench.workbench.schedules.list()[0]?.runs?.at(-1);

function schedule() {
  return bench.workbench.schedules.create({
    chatId,
    title: "Check",
    prompt: "Check the build",
    cwd: chat().cwd ?? "",
    agent: "codex",
    model: "gpt-5.5",
    effort: "low",
    permission: "full",
    kind: "interval",
    scheduleText: "every hour",
    intervalMs: 3_600_000,
  });
}

test("a run works with the schedule's agent and no more rights than the user's; then all is as before", async () => {
  const { schedules, turns, chats } = bench.workbench;
  await schedules.runNow(schedule().id);
  const [turn] = chat().turns;
  expect(agent.inputs[0]).toMatchObject({ model: "gpt-5.5", effort: "low", permission: "ask" });
  expect(chats.list()[0]).toMatchObject({ agent: "zundra", model: "gemini-4-hydrogen" });
  expect(lastRun()).toMatchObject({ status: "running", turnId: turn?.id });

  const killed = bench.restart(new ScriptedRuntime());
  expect(killed.workbench.chats.list()[0]).toMatchObject({ agent: "zundra" });
  await killed.workbench.ending.stop();

  agent.turns.get(chatId)?.end("failed", "No luck.");
  await turns.running(chatId)?.ended;
  expect(chat()).toMatchObject({ agent: "zundra", model: "gemini-4-hydrogen", permission: "ask" });
  expect(chat().scheduleRestore).toBeUndefined();
  expect(lastRun()).toMatchObject({ status: "failed", error: "No luck." });
});

test("a run waits for a busy chat, unless the user takes it out of the queue", async () => {
  const { schedules, turns, queue } = bench.workbench;
  await turns.send(chatId, { text: "Hi" });
  const { id } = schedule();
  await schedules.runNow(id);
  expect(lastRun()?.status).toBe("queued");
  queue.remove(queue.state(chatId).items[0]?.id ?? "");
  expect(lastRun()).toMatchObject({ status: "interrupted" });
  await schedules.runNow(id);
  agent.turns.get(chatId)?.end();
  await expect.poll(() => chat().turns.length).toBe(2);
  await expect.poll(lastRun).toMatchObject({ status: "running", turnId: chat().turns[1]?.id });
});
