import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { InteractionEvent } from "@zundra/gateway/interactions";
import { expect, test, vi } from "vitest";
import { openInference } from "./open-inference.ts";

const result = (call_id: unknown, text: string) => ({
  type: "function_result",
  call_id: `zu_${"0".repeat(16)}_${String(call_id)}`,
  result: text,
});

test("what the plan's model wants to call, the agent carries out, and its result goes back", async () => {
  const { inference, send, steps, root, double } = await openInference([
    {
      prompt: "What is in the box?",
      steps: [
        {
          thought: "Let me see.",
          text: "I look.",
          calls: [{ name: "mcp_zundra_inference_look", args: { at: "box" } }],
        },
        { text: "A cat." },
      ],
    },
  ]);
  const starts = double.record("start").length;
  const input = [{ type: "user_input", content: [{ type: "text", text: "What is in the box?" }] }];
  const first = await (await send({ input, stream: true })).text();
  const events = first
    .split("\n\n")
    .flatMap((line) => (line ? [JSON.parse(line.slice(6)) as InteractionEvent] : []));
  expect(events.map(({ event_type: type }) => type)).toEqual([
    "interaction.start",
    "step.start",
    "step.delta",
    "step.start",
    "step.delta",
    "step.stop",
    "step.stop",
    "step.start",
    "step.stop",
    "interaction.completed",
  ]);
  const call = events.at(-1)?.interaction?.steps?.at(-1);
  expect(call).toMatchObject({ type: "function_call", name: "look", arguments: { at: "box" } });
  // The same question again is the same answer.
  expect(await (await send({ input, stream: true })).text()).toBe(first);

  const next = [...input, call, result(call?.id, "a cat")];
  expect(await steps({ input: next })).toMatchObject([
    { type: "model_output", content: [{ text: "A cat." }] },
  ]);
  expect(await steps({ input: [...next, { type: "user_input" }] })).toEqual([]);
  expect(double.record("start").length).toBe(starts + 1);
  expect(inference.diagnostics).toMatchObject({ stage: "waiting-native-step", toolCalls: 1 });
  expect(JSON.stringify(inference.diagnostics)).not.toContain("a cat");
  await inference.close();
  const folder = join(root, "runtime/zundra/acp/linked", "a".repeat(64), "b".repeat(64));
  expect(readdirSync(join(folder, "inference"))).toEqual([]);
});

test("an agent that has hung up asks again, and a second question has to wait", async () => {
  const { inference, send, steps } = await openInference([
    { prompt: "Slowly", steps: [{ pauseMs: 1500, text: "Here." }] },
  ]);
  const gone = new AbortController();
  const lost = send({ input: "Slowly" }, gone.signal);
  await expect(send({ input: "Another" })).rejects.toThrow("subscription_model_step_busy");
  gone.abort();
  await expect(lost).rejects.toThrow("aborted");
  expect(await steps({ input: "Slowly" })).toMatchObject([{ content: [{ text: "Here." }] }]);
  await inference.close();
  await expect(send({ input: "More" })).rejects.toThrow("subscription_model_binding_changed");
});

test("a call that nobody has answered fails when the turn ends, and nothing stays", async () => {
  const call = { name: "mcp_zundra_inference_look", args: {} };
  const { inference, steps, root, double } = await openInference([
    { prompt: "Look", steps: [{ calls: [call] }] },
  ]);
  expect(await steps({ input: "Look" })).toMatchObject([{ name: "look" }]);
  await inference.close();
  await inference.close();
  const folder = join(
    root,
    "runtime/zundra/acp/linked",
    "a".repeat(64),
    "b".repeat(64),
    "inference",
  );
  expect(existsSync(folder) && readdirSync(folder)).toEqual([]);
  await vi.waitFor(() => expect(double.record("end").length).toBeGreaterThan(1));
});
