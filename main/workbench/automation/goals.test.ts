import { expect, onTestFinished, test } from "vitest";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";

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
