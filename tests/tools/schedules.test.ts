import { expect, test } from "vitest";
import { claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";

const agents = {
  codex: { open: codexWorkbench, model: "gpt-5.5", prefix: "", billing: "openai-api" },
  claude: {
    open: claudeWorkbench,
    model: "claude-sonnet-5-5",
    prefix: "mcp__zundra_tools__",
    billing: "anthropic-api",
  },
} as const;

test.each(["codex", "claude"] as const)(
  "%s plans work with the program's tool, and writes the prompt of what the user plans",
  async (agent) => {
    const { open, model, prefix, billing } = agents[agent];
    const bench = await open();
    const { workbench, maker } = bench;
    const { id } = bench.chat({ agent, model });
    const call = {
      action: "create",
      prompt: "Run the tests and say what fails.",
      user_request: "Every weekday at nine check the tests",
      kind: "weekdays",
      time_of_day: "09:00",
    };
    maker.script("Every weekday at nine", [
      { calls: [{ name: `${prefix}schedule_task`, args: call }] },
      { text: "Planned." },
    ]);
    const taken = bench.take(id, "Every weekday at nine check the tests, please.");
    const { id: question } = await bench.asked();
    await workbench.requests.answer(question, { decision: "accept" });
    expect(await taken).toMatchObject({ status: "completed" });
    expect(workbench.schedules.list(id)).toMatchObject([
      {
        agent,
        model,
        cronExpression: "0 9 * * 1-5",
        prompt: call.prompt,
        userRequest: call.user_request,
        promptInfo: { source: "agent" },
      },
    ]);
    expect(bench.events).toContainEqual({
      type: "schedule-created",
      chatId: id,
      taskId: workbench.schedules.list(id)[0]?.id,
    });

    maker.script("water the beans", [{ text: '{"prompt":"Remind the user of the beans."}' }]);
    await workbench.scheduleRequests.submitText(id, "in 15m water the beans");
    await expect
      .poll(() => workbench.schedules.list(id)[0], { timeout: 60_000 })
      .toMatchObject({
        prompt: "Remind the user of the beans.",
        promptInfo: { source: "model", model, billing },
      });
  },
);
