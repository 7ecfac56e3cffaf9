import type { AgentStatus } from "@zundra/protocol/records/agents";
import { expect, test } from "vitest";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import { PublicAgents } from "./public-agents.ts";

const row = (id: "codex" | "claude", fields: Partial<AgentStatus>): AgentStatus => ({
  id,
  ready: true,
  available: true,
  canPrepare: false,
  installed: true,
  signedIn: true,
  ...fields,
});

test("other devices hear which accounts and models this one has, asked at most twice a minute", async () => {
  const clock = new ManualClock();
  let asked = 0;
  let fails = true;
  const agents = new PublicAgents({
    clock,
    status: async () => {
      asked += 1;
      if (fails) throw new Error("Not now");
      return [row("codex", {}), row("claude", { ready: false, billing: "Anthropic API" })];
    },
    models: async () =>
      Array.from({ length: 200 }, (_, index) => ({
        model: `m${index}`,
        displayName: "x".repeat(300),
        isDefault: true,
        supportedReasoningEfforts: [{ reasoningEffort: "high", description: "" }],
      })),
  });
  await expect(agents.publicNativeAgents()).rejects.toThrow("Not now");
  fails = false;

  const [codex, claude] = await agents.publicNativeAgents();
  expect(codex).toMatchObject({ agent: "codex", billing: "codex-account", signedIn: true });
  expect(codex?.models).toHaveLength(128);
  expect(codex?.models[0]).toEqual({
    id: "m0",
    displayName: "x".repeat(200),
    supportedReasoningEfforts: [{ reasoningEffort: "high" }],
  });
  expect(claude).toMatchObject({ billing: "anthropic-api", ready: false, models: [] });

  await agents.publicNativeAgents();
  expect(asked).toBe(2);
  await clock.pass(30_000);
  await agents.publicNativeAgents();
  agents.forget();
  await agents.publicNativeAgents();
  expect(asked).toBe(4);
});
