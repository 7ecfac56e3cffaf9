import { expect, onTestFinished, test, vi } from "vitest";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";

test("who stops a goal stops its agent, and a goal that only waits leaves the chat alone", async () => {
  const { workbench, close } = testWorkbench(
    new ScriptedRuntime(() => new Promise(() => undefined)),
  );
  onTestFinished(close);
  const { chats, goals, goalRunner, turns, store } = workbench;
  const { id } = chats.create();
  await goals.start(id, { objective: "Ship it" });
  goalRunner.pause(id);
  expect(await goals.stop(id)).toMatchObject({ status: "stopped" });
  expect(store.get(id)).toMatchObject({ status: "idle", turns: [{ status: "interrupted" }] });

  await goals.start(id, { objective: "Rest" });
  await turns.stop(id);
  await turns.send(id, { text: "Something else" });
  expect(await goals.stop(id)).toMatchObject({ status: "stopped" });
  expect(store.get(id).status).toBe("running");
});

test("a chat that works towards a goal keeps it when another can't begin", async () => {
  const { workbench, close } = testWorkbench(
    new ScriptedRuntime(() => new Promise(() => undefined)),
  );
  onTestFinished(close);
  const { id } = workbench.chats.create();
  await workbench.goals.start(id, { objective: "Ship it" });
  const second = workbench.goals.start(id, { objective: "Rest" });
  await expect(second).rejects.toThrow("Wait for the current response to finish.");
  expect(workbench.goalRunner.get(id)).toMatchObject({ objective: "Ship it", status: "running" });
});

test("between two turns a changed key pauses the goals that it pays for, and no others", async () => {
  const clock = new ManualClock();
  const { workbench, close } = testWorkbench(new ScriptedRuntime(() => undefined), { clock });
  onTestFinished(close);
  const { chats, goals, goalRunner, store, ending } = workbench;
  const [paid, own] = [chats.create().id, chats.create().id];
  Object.assign(store.get(own), { agent: "codex", model: "gpt-5.5" });
  for (const id of [paid, own]) {
    await goals.start(id, { objective: "Ship it" });
    await vi.waitUntil(() => store.get(id).status === "idle", { timeout: 20_000 });
  }
  await ending.stopInference();
  await clock.pass(350);
  expect(goalRunner.get(paid)).toMatchObject({ status: "paused", iteration: 1 });
  expect(goalRunner.get(own)).toMatchObject({ status: "running", iteration: 2 });
});
