import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { InteractionEvent } from "@zundra/gateway/interactions";
import { createOpenAIProviderGateway } from "@zundra/gateway/openai-gateway";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { beforeAll, describe, expect, type TestContext, test, vi } from "vitest";
import { openCodex } from "../gateways/codex-session.ts";
import { realCodex } from "../real-codex.ts";
import {
  forgetInferences,
  ZundraSubscriptionInference,
} from "../../main/workbench/subscription/inference/subscription-inference.ts";
import { bridgeProgram } from "../../main/workbench/tools/service/bridge-program.ts";
import { connectedSubscription } from "../doubles/google-subscription.ts";

const model = "gemini-4-hydrogen";
const look = {
  type: "function",
  name: "look",
  description: "Looks.",
  parameters: { type: "object" },
};
const owner = join("cloud-local-runtime", "a".repeat(64), "b".repeat(64));

/** Bound to a turn, on a connected account. `steps` asks as an agent does. */
async function openInference(context: TestContext, scripts: object[]) {
  const { root, double, ...surroundings } = await connectedSubscription(context);
  double.set({ scripts: scripts as never });
  const inference = new ZundraSubscriptionInference({
    ...surroundings,
    root: join(root, owner),
    bridge: bridgeProgram(),
  });
  const { signal } = new AbortController();
  inference.bind({ uid: "ana", chatId: "chat", turnId: "turn", model, effort: "low", signal });
  const send = (request: object, signal?: AbortSignal) =>
    inference.fetch("https://models.example/v1beta/interactions", {
      method: "POST",
      body: JSON.stringify({ model, tools: [look], ...request }),
      ...(signal && { signal }),
    });
  const steps = async (request: object) =>
    ((await (await send(request)).json()) as { steps: Record<string, unknown>[] }).steps;
  return { inference, send, steps, root, double };
}

const result = (call_id: unknown, text: string) => ({
  type: "function_result",
  call_id: `zu_${"0".repeat(16)}_${String(call_id)}`,
  result: text,
});

beforeAll(async () => {
  await realCodex();
}, 180_000);

// Each test has an account and an engine of its own.
describe.concurrent("agents with a loop of their own", () => {
  test("what the plan's model wants to call, the agent carries out, and its result goes back", async (context) => {
    const { inference, send, steps, root, double } = await openInference(context, [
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
    const input = [
      { type: "user_input", content: [{ type: "text", text: "What is in the box?" }] },
    ];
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

  test("an agent that has hung up asks again, and a second question has to wait", async (context) => {
    const { inference, send, steps } = await openInference(context, [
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

  test("a call that nobody has answered fails when the turn ends, and nothing stays", async (context) => {
    const call = { name: "mcp_zundra_inference_look", args: {} };
    const { inference, steps, root, double } = await openInference(context, [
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
    // Nor does what a killed program couldn't clear away.
    mkdirSync(join(folder, "killed", "engine"), { recursive: true });
    await forgetInferences(join(root, "runtime/zundra"));
    expect(existsSync(folder)).toBe(false);
    await vi.waitFor(() => expect(double.record("end").length).toBeGreaterThan(1));
  });

  test("Codex works in its own loop on the user's AI plan", async (context) => {
    const { inference, double } = await openInference(context, [
      {
        prompt: "Write it down",
        steps: [
          {
            thought: "With a command.",
            calls: [
              { name: "mcp_zundra_inference_exec_command", args: { cmd: "echo it > note.txt" } },
            ],
          },
          { calls: [{ name: "mcp_zundra_inference_exec_command", args: { cmd: "cat note.txt" } }] },
          { text: "It is written." },
        ],
      },
    ]);
    const gateway = createOpenAIProviderGateway({
      apiKey: () => "nobody's",
      geminiBaseUrl: () => "https://models.example",
      fetchImpl: inference.fetch,
      getCapabilities: () => ({ nativeSubscriptionReplay: true, webSearchSidecar: "off" }),
      localToken: "token",
    });
    const port = await listenOnLoopback(gateway);
    const folder = mkdtempSync(join(tmpdir(), "zundra-project-"));
    context.onTestFinished(async () => {
      await inference.close();
      await closeServer(gateway);
      rmSync(folder, { recursive: true, force: true });
    });
    const starts = double.record("start").length;
    const codex = await openCodex(`http://127.0.0.1:${port}`, folder);
    const [turn] = await codex("Write it down");
    expect(turn).toMatchObject({ status: "completed", error: null });
    expect(turn?.items.at(-1)).toMatchObject({ type: "agentMessage", text: "It is written." });
    expect(readFileSync(join(folder, "note.txt"), "utf8")).toBe("it\n");
    // All of it was one turn of the engine.
    expect(double.record("start").length).toBe(starts + 1);
  });
});
