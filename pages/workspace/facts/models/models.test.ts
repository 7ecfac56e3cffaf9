import { describe, expect, it } from "vitest";
import {
  autoEffortOffered,
  defaultEffortFor,
  defaultModelEffort,
  effortOptionsForModel,
  preferredChatModel,
} from "./model-catalog.ts";
import { agentReadiness, availableModels, modelDisplayName } from "./models.ts";
import type { AgentSnapshot } from "./models.ts";

const snapshot = (more: Partial<AgentSnapshot> = {}): AgentSnapshot => ({
  agent: "zundra",
  initialized: true,
  hasKey: true,
  identity: { status: "signed-in" },
  config: { model: "gemini-4-hydrogen" },
  settings: {},
  ...more,
});
const overCli = snapshot({ settings: { agents: [{ id: "zundra", transport: "cli" }] } });
const assistant = `botchat_${"0a".repeat(16)}`;
const ids = (models: { id: string }[]) => models.map(({ id }) => id);

it.each([
  [{ enabledModels: ["auto"] }, "gemini-4-hydrogen"],
  [{ enabledModels: ["a", "b"], defaultModel: " b " }, "b"],
  [{ enabledModels: ["a", "b"], defaultModel: "c" }, "a"],
  [{ enabledModels: [1, ""], defaultModel: "auto" }, "gemini-4-hydrogen"],
])("%j prefers %s", (preferences, expected) => {
  expect(preferredChatModel(preferences)).toBe(expected);
});

describe("efforts", () => {
  it.each([
    ["gemini-3.8-flash", snapshot(), ["auto", "low", "medium", "high"]],
    ["nobody-knows", snapshot(), ["auto", "low", "medium", "high"]],
    ["auto", snapshot(), []],
    ["gemini-4-argon", overCli, ["low", "high"]],
    ["gemini-3.8-flash", overCli, ["low", "medium", "high"]],
  ])("of %s", (model, snapshot, expected) => {
    expect(effortOptionsForModel(snapshot, model)).toEqual(expected);
  });

  it("are those of the agent that knows the model, in its own words", () => {
    const codex = [
      { model: "gpt-5", supportedReasoningEfforts: [{ reasoningEffort: "low" }, "xhigh", "odd"] },
    ];
    const settings = { agentModels: { codex } };
    expect(effortOptionsForModel(snapshot({ settings }), "gpt-5")).toEqual([
      "auto",
      "low",
      "xhigh",
    ]);
    expect(autoEffortOffered(snapshot(), "gemini-pro-orchestrator-1")).toBe(false);
  });

  it("begin in the middle, and high where a model thinks hard", () => {
    expect(defaultEffortFor(["auto", "low", "high"])).toBe("low");
    expect(defaultEffortFor(["minimal", "low", "high"])).toBe("low");
    expect(defaultModelEffort("gemini-4-neon")).toBe("high");
    expect(defaultModelEffort("gemini-4-carbon")).toBe("medium");
    expect(defaultModelEffort("nobody-knows", "max")).toBe("max");
    expect(defaultModelEffort("gemini-4-argon", "medium", overCli)).toBe("low");
  });
});

it.each([
  ["gemini-4-hydrogen", "Gemini 4 Hydrogen"],
  ["Gemini-Pro-Orchestrator-2", "Auto"],
  ["gemini-4.0", "Gemini 4 Argon"],
  ["gpt-5.2-codex-mini", "GPT-5.2-Codex-Mini"],
  ["claude-opus", "claude-opus"],
])("%s is shown as %s", (id, name) => {
  expect(modelDisplayName(snapshot(), id)).toBe(name);
});

describe("the model menu", () => {
  const native = [{ id: "gpt-5" }, { id: "gemini-4-argon" }];
  const preferences = { enabledModels: ["gemini-4-argon", "gemini-4-hydrogen"] };
  const codex = (signedIn: boolean, more: Partial<AgentSnapshot> = {}) =>
    snapshot({
      agent: "codex",
      settings: { preferences, agents: [{ id: "codex", signedIn, nativeModels: native }] },
      ...more,
    });

  it.each([
    [
      "the enabled models",
      snapshot({ settings: { preferences } }),
      "gemini-4-hydrogen gemini-4-argon",
    ],
    ["nothing without access to Gemini", snapshot({ hasKey: false }), ""],
    [
      "a choice for an assistant",
      snapshot({
        selected: assistant,
        settings: {
          preferences: { enabledModels: ["gemini-4-argon"] },
          agents: [{ id: "zundra", gatewayModels: [] }],
        },
      }),
      "auto gemini-4-argon",
    ],
    [
      "what runs over the command line",
      snapshot({ settings: { preferences, agents: [{ id: "zundra", transport: "cli" }] } }),
      "gemini-4-argon",
    ],
    ["Codex's own models after those of Gemini, each once", codex(true), "gemini-4-argon gpt-5"],
    [
      "Codex's own models alone without Gemini",
      codex(true, { hasKey: false }),
      "gpt-5 gemini-4-argon",
    ],
    ["nothing for Codex without any account", codex(false, { hasKey: false }), ""],
  ])("offers %s", (_name, snapshot, expected) => {
    expect(ids(availableModels(snapshot)).join(" ")).toBe(expected);
  });
});

describe("an agent", () => {
  const subscription = { googleSubscription: { connected: true } };
  const engine = { id: "zundra", nativeReady: false };
  const unpaired = snapshot({ hasKey: false, settings: { ...subscription, agents: [engine] } });
  const claude = {
    id: "claude",
    signedIn: true,
    nativeReady: false,
    nativeModels: [{ id: "claude-opus" }],
  };
  const native = { agent: "claude", config: { model: "claude-opus" } };

  it.each([
    ["works", snapshot(), { status: "ready", canConfigure: true }],
    [
      "needs somebody signed in",
      snapshot({ identity: { status: "signed-out" } }),
      { status: "sign-in", canSelectModel: false },
    ],
    ["waits for the workspace", snapshot({ initialized: false }), { status: "checking" }],
    ["needs an access", snapshot({ hasKey: false }), { status: "connect" }],
    [
      "needs its engine for a subscription of this device",
      unpaired,
      { status: "prepare", required: ["zundra"] },
    ],
    [
      "needs no engine here once the device is paired",
      { ...unpaired, settings: { ...unpaired.settings, googleSubscriptionDevice: "paired" } },
      { status: "ready", required: [] },
    ],
    [
      "is being prepared",
      { ...unpaired, runtimePreparations: { zundra: "downloading" } },
      { status: "preparing" },
    ],
    [
      "needs its own tool for its own models",
      snapshot({ ...native, settings: { agents: [claude] } }),
      { status: "prepare", required: ["claude"] },
    ],
    [
      "may run on another device",
      snapshot({ ...native, settings: { agents: [{ ...claude, nativeDevices: [{}] }] } }),
      { status: "ready", required: [] },
    ],
    [
      "can't work",
      snapshot({ settings: { agents: [{ id: "zundra", available: false }] } }),
      { status: "unavailable" },
    ],
    [
      "has lost a chat's model",
      snapshot({ selected: "a", chat: { id: "a", model: "gone" } }),
      { status: "select-model", selected: undefined },
    ],
  ])("%s", (_name, snapshot, expected) => {
    expect(agentReadiness(snapshot)).toMatchObject(expected);
  });
});
