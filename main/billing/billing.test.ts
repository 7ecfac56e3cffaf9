import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { expect, test } from "vitest";
import { Billing } from "./billing.ts";
import { CloudOrigins } from "./cloud-origins.ts";

const [plan, key, credits] = ["google-subscription", "google-api", "zundra-credits"] as const;

interface Situation {
  order?: readonly GoogleBilling[];
  ownKey?: string;
  balance?: number;
  signedIn?: boolean;
  customKeyEnabled?: boolean;
  remoteHasKey?: boolean;
  /** There is no cloud service, far or near. */
  alone?: boolean;
  serverKey?: string;
}

function billingIn(situation: Situation): Billing {
  const { order = [], ownKey = null, balance = 0, signedIn = true } = situation;
  const cloud = new CloudOrigins({
    settings: { apiOrigin: situation.alone ? "" : "https://cloud.test", fallbackOrigin: "" },
    hasKey: () => ownKey !== null,
  });
  if (!situation.alone) cloud.local = "http://127.0.0.1:1";
  if (situation.remoteHasKey) cloud.use("https://cloud.test", true);
  const entitlements = { firebaseUid: "ada", credits: { balance } } as EntitlementSummary;
  return new Billing({
    identity: {
      hasActiveSession: signedIn,
      signedIn,
      getState: () => ({ status: "signed-in", user: null, entitlements }),
      getIdToken: () => "token",
      refreshIdToken: async () => "token",
      requireSignedIn: async () => {},
    },
    preferences: () => ({
      customKeyEnabled: situation.customKeyEnabled ?? true,
      geminiAccessOrder: [...order],
    }),
    ownKey: () => ownKey,
    serverKey: situation.serverKey ?? null,
    cloud,
  });
}

const [far, near] = ["https://cloud.test/v1", "http://127.0.0.1:1/v1"];

// Who pays without and with a connected Google plan; then the keys for text and media, and where to.
test.each<[string, Situation, unknown[]]>([
  ["nobody is signed in", { signedIn: false, ownKey: "own" }, [null, null, null, null, null]],
  ["there is nothing to pay with", {}, [null, plan, "token", null, far]],
  ["the plan goes first", { ownKey: "own", balance: 5 }, [key, plan, "own", "own", null]],
  [
    "there is a key but no credits",
    { order: [credits, key], ownKey: "own" },
    [key, key, "own", "own", null],
  ],
  [
    "credits go before the key",
    { order: [credits, key], ownKey: "own", balance: 5 },
    [credits, credits, "token", "token", near],
  ],
  [
    "the cloud service has a key itself",
    { order: [credits], ownKey: "own", balance: 5, remoteHasKey: true },
    [credits, credits, "token", "token", far],
  ],
  [
    "credits go first, but there is only the user's own key",
    { order: [credits, key], ownKey: "own", balance: 5, alone: true },
    [key, key, "own", "own", null],
  ],
  [
    "credits go first, and the environment has brought a key",
    { order: [credits, key], ownKey: "own", balance: 5, alone: true, serverKey: "server" },
    [credits, credits, "server", "server", null],
  ],
  [
    "the key is switched off",
    { order: [key, plan], ownKey: "own", customKeyEnabled: false },
    [null, plan, "token", null, near],
  ],
])("who pays when %s", (_name, situation, expected) => {
  const billing = billingIn(situation);
  const withPlan = billing.resolveActiveBillingSource(true);
  expect([
    billing.resolveActiveBillingSource(false),
    withPlan,
    billing.readKey(),
    billing.readMediaKey(),
    billing.readGeminiBaseUrl(),
  ]).toEqual(expected);
  expect(billing.isGoogleSubscriptionPrioritized()).toBe(withPlan === plan || withPlan === null);
});
