import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudOrigins } from "./cloud-origins.ts";
import { EntitlementSync } from "./entitlement-sync.ts";

const summaryOf = (planName: string): EntitlementSummary => ({
  firebaseUid: "ada",
  internalUid: "1",
  planId: "p",
  planName,
  subscriptionStatus: "none",
  status: "active",
  updatedAt: "2027-01-01T00:00:00.000Z",
  credits: { balance: 5, buckets: {} },
});

const user = { uid: "ada", displayName: "Ada", email: null, emailVerified: false, photoURL: null };
const answers: Record<string, () => Response | Promise<Response>> = {};
let cloud: CloudOrigins;
let sync: EntitlementSync;
let plans: (string | undefined)[];
let canSpend: boolean;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("fetch", async (address: string, { signal }: { signal: AbortSignal }) => {
    const answer = answers[new URL(address).hostname];
    if (!answer) throw new TypeError("fetch failed");
    const abortion = new Promise<never>((_, reject) => {
      signal.addEventListener("abort", () => reject(signal.reason as Error));
    });
    return Promise.race([answer(), abortion]);
  });
  plans = [];
  canSpend = true;
  cloud = new CloudOrigins({
    settings: { apiOrigin: "https://first.test", fallbackOrigin: "https://second.test" },
    hasKey: () => false,
  });
  sync = new EntitlementSync({
    identity: {
      hasActiveSession: true,
      signedIn: true,
      requireSignedIn: async () => {},
      getState: () => ({ status: "signed-in", user }),
      getIdToken: () => "token",
      setEntitlements: (summary) => void plans.push(summary?.planName),
    },
    cloud,
    local: { ensureUser: async () => ({ summary: summaryOf("local") }) },
    canSpendCredits: () => canSpend,
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  for (const host of Object.keys(answers)) delete answers[host];
});

test("the first service that answers tells the plan, and this computer where none does", async () => {
  await sync.syncAccountEntitlements();
  answers["second.test"] = () => Response.json({ entitlements: summaryOf("cloud") });
  await sync.syncAccountEntitlements();
  expect(plans).toEqual(["local", "cloud"]);
  expect(cloud.activeCloudOrigin()).toBe("https://second.test");

  // A service that takes the account but says nothing of it is still the one that counts.
  answers["second.test"] = () => Response.json({});
  await sync.syncAccountEntitlements();
  expect(plans).toHaveLength(2);
});

test("nobody has credits where there is nothing to spend them on", async () => {
  canSpend = false;
  await sync.syncAccountEntitlements();
  expect(plans).toEqual([]);
});

test("a stream of changes is followed by one sync, and its end by another", async () => {
  for (let change = 0; change < 5; change += 1) {
    sync.scheduleEntitlementSync(1200);
    await vi.advanceTimersByTimeAsync(300);
  }
  expect(plans).toEqual([]);
  sync.scheduleEntitlementSync(200, true);
  await vi.advanceTimersByTimeAsync(200);
  expect(plans).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(2200);
  expect(plans).toHaveLength(2);
  sync.scheduleEntitlementSync(200, true);
  await sync.stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(plans).toHaveLength(2);
});

test("the end of the program doesn't wait for a service that keeps silent", async () => {
  answers["first.test"] = () => new Promise(() => {});
  const syncing = sync.syncAccountEntitlements();
  await sync.stop();
  await syncing;
  expect(plans).toEqual(["local"]);
});
