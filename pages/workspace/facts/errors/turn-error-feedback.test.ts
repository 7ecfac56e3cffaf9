import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { errorFeedback } from "./turn-error-feedback.ts";

const addKey = "Add API key: custom-api-key";
const connect = "Connect Google AI: google-billing";
const credits = "Zundra credits: zundra-credits";

test.each([
  [
    "[zundra:quota:2h30m] Daily limit",
    { billingSource: "google-api", googleConnected: true },
    "feedback.apiKeyQuota.title",
    "feedback.apiKeyQuota.bodyResetSwitch",
    ["Switch source: custom-api-key"],
  ],
  [
    "429",
    { billingSource: "google-api", agent: "codex", googleConnected: true },
    "feedback.apiKeyQuota.title",
    "feedback.apiKeyQuota.bodyApiOnly",
    [credits],
  ],
  [
    "429",
    { billingSource: "google-api", hasOnlyKeys: true },
    "feedback.apiKeyQuota.title",
    "feedback.quota.body",
    [],
  ],
  [
    "429",
    { billingSource: "google-subscription" },
    "feedback.subscriptionQuota.title",
    "feedback.subscriptionQuota.body",
    [addKey, credits],
  ],
  [
    "429",
    { billingSource: "zundra-credits", agent: "antigravity" },
    "feedback.quota.title",
    "feedback.creditsQuota.body",
    [connect, addKey],
  ],
  [
    "[zundra:credits]",
    { agent: "claude" },
    "feedback.credits.title",
    "feedback.credits.bodyApiOnly",
    [addKey, credits],
  ],
  [
    "[zundra:auth-invalid]",
    { billingSource: "google-api", creditsAvailable: true },
    "feedback.apiKeyInvalid.title",
    "feedback.apiKeyInvalid.bodySwitch",
    ["Update API key: custom-api-key"],
  ],
  [
    "[zundra:model-access]",
    { billingSource: "google-api", customKeyActive: true },
    "feedback.modelAccess.title",
    "feedback.modelAccess.body",
    ["Manage access: google-billing"],
  ],
  [
    "Not signed in to Claude",
    { billingSource: "google-subscription" },
    "feedback.account.title",
    "feedback.agentAccount.body",
    ["Agent accounts: agentAccounts"],
  ],
  [
    "Session expired",
    { billingSource: "google-subscription" },
    "feedback.googleAuth.title",
    "feedback.googleAuth.body",
    ["Reconnect Google AI: google-billing", addKey],
  ],
  ["interrupted", {}, "feedback.stopped.title", "feedback.stopped.body", []],
  [
    "The conversation is too large for a lossless handoff. Start a new chat.",
    {},
    "feedback.general.title",
    "local.feedback.handoff",
    [],
  ],
] as const)("the banner of %j for %j", (message, context, title, body, actions) => {
  const feedback = errorFeedback(message, t, context);
  expect(feedback).toMatchObject({ title: t(title), body: t(body, { reset: "2h 30m" }) });
  expect(feedback.actions.map(({ label, section }) => `${label}: ${section}`)).toEqual(actions);
});
