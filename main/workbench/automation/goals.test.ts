import { expect, onTestFinished, test } from "vitest";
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
