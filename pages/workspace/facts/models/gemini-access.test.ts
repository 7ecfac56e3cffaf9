import { describe, expect, it } from "vitest";
import {
  agentSignedIn,
  agentTransport,
  chooseGeminiAccess,
  chooseNativeAgentAccess,
  hasAnyGeminiAccess,
  isAgentAvailable,
  isCreditsExhaustedError,
  isSubscriptionQuotaExhausted,
} from "./gemini-access.ts";
import type { AccessSnapshot } from "./gemini-access.ts";

const now = Date.parse("2026-01-01T12:00:00Z");
const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString();
const usedUp = (label: string) => ({ label, remainingFraction: 0 });
const left = (label: string) => ({ label, remainingFraction: 0.5 });

describe("the Google AI plan", () => {
  it.each([
    [
      "a limit that is used up, whatever else is left",
      1,
      [usedUp("Weekly  limit"), left("Pro models")],
      true,
    ],
    [
      "all models, when they are used up",
      1,
      [usedUp("Pro"), { label: "Flash", remainingAmount: 0 }],
      true,
    ],
    ["one of two models", 1, [usedUp("Pro"), left("Flash")], false],
    ["extra credits alone", 1, [usedUp("Google AI credits")], false],
    [
      "a limit that has begun anew",
      1,
      [{ ...usedUp("Daily limit"), resetAt: minutesAgo(1) }],
      false,
    ],
    ["an old report", 21, [usedUp("Weekly limit")], false],
  ])("is exhausted by %s", (_name, age, quotas, expected) => {
    const usage = { checkedAt: minutesAgo(age), quotas };
    expect(isSubscriptionQuotaExhausted({ usage }, now)).toBe(expected);
  });
});

const signedIn = (balance: number) => ({
  status: "signed-in",
  entitlements: { credits: { balance } },
});
const snapshot = (more: Partial<AccessSnapshot> = {}): AccessSnapshot => ({
  agent: "zundra",
  config: { model: "auto" },
  settings: {},
  ...more,
});
const connected = { connected: true };
const exhausted = {
  connected: true,
  usage: { checkedAt: minutesAgo(1), quotas: [usedUp("Weekly limit")] },
};

it.each([
  [
    "the subscription first",
    { hasKey: true, settings: { googleSubscription: connected } },
    "google-subscription",
  ],
  [
    "credits for an exhausted subscription",
    { identity: signedIn(5), settings: { googleSubscription: exhausted } },
    "zundra-credits",
  ],
  [
    "an exhausted subscription without anything else",
    { settings: { googleSubscription: exhausted } },
    "google-subscription",
  ],
  [
    "what the user prefers",
    {
      hasKey: true,
      identity: signedIn(5),
      settings: { preferences: { geminiAccessOrder: ["zundra-credits"] } },
    },
    "zundra-credits",
  ],
  [
    "no key that is turned off",
    { hasKey: true, settings: { preferences: { customKeyEnabled: false } } },
    null,
  ],
  ["what paid last", { settings: { billingSource: "zundra-credits" } }, "zundra-credits"],
  ["no key that is gone", { settings: { billingSource: "google-api" } }, null],
  [
    "no subscription that is offline",
    {
      settings: {
        billingSource: "google-subscription",
        googleSubscription: { connected: true, online: false },
      },
    },
    null,
  ],
])("pays for the zundra agent with %s", (_name, more, expected) => {
  expect(chooseGeminiAccess(snapshot(more), now)).toBe(expected);
});

it.each([
  ["auto", ["gemini-4-hydrogen"], "google-subscription"],
  ["auto", ["gemini-4-neon"], null],
  ["claude-opus", ["gemini-4-neon"], "google-subscription"],
  ["claude-opus", [], null],
])(
  "covers a Claude chat with %s by a subscription for %j: %s",
  (model, subscriptionModels, expected) => {
    const settings = {
      googleSubscription: connected,
      agents: [{ id: "claude", subscriptionModels }],
    };
    const claude = snapshot({ agent: "claude", chat: { model }, settings });
    expect(chooseNativeAgentAccess(claude)).toBe(expected);
    expect(hasAnyGeminiAccess(claude)).toBe(expected !== null);
  },
);

describe("an agent", () => {
  it("counts as signed in to Codex when its entry doesn't say, but the settings do", () => {
    const settings = { codexLoginAvailable: true, agents: [{ id: "codex" }, { id: "claude" }] };
    expect(agentSignedIn(snapshot({ settings }), "codex")).toBe(true);
    expect(agentSignedIn(snapshot({ settings }), "claude")).toBe(false);
  });

  it("is known by its former id too", () => {
    const settings = { agents: [{ id: "antigravity", transport: "cli", available: false }] };
    expect(agentTransport({ settings })).toBe("cli");
    expect(isAgentAvailable("zundra", settings)).toBe(false);
    expect(isAgentAvailable("other", settings)).toBe(false);
  });
});

const translate = (key: string) => `<${key}>`;

it("offers another access only for failures for want of credits", () => {
  const withKey = snapshot({ hasKey: true });
  const isExhausted = (error: object | null, from = withKey) =>
    isCreditsExhaustedError(from, error, translate);
  expect(isExhausted({ kind: "credits-exhausted-all" })).toBe(true);
  expect(isExhausted({ message: "<error.creditsExhaustedApiOnly>" })).toBe(true);
  expect(isExhausted({ message: "error.creditsExhausted" }, snapshot())).toBe(false);
  expect(isExhausted({ message: "No network" })).toBe(false);
  expect(isExhausted(null)).toBe(false);
});
