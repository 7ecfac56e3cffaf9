import { expect, test } from "vitest";
import { withDeviceAccounts, withDeviceStatus } from "./merge-configuration.ts";
import { parseWorkspaceConfiguration } from "./workspace-configuration.ts";

const entitlements = (balance: number) => ({
  firebaseUid: "ada",
  internalUid: "user_ada",
  planId: "free",
  planName: "Free",
  subscriptionStatus: "none",
  status: "active",
  updatedAt: "2027-01-01",
  credits: { balance, buckets: {} },
});

interface Given {
  hasKey?: boolean;
  credits?: number;
  order?: readonly string[];
}

const configuration = ({ hasKey = false, credits = 0, order }: Given = {}) =>
  parseWorkspaceConfiguration({
    features: { queuedTurns: 2, draftPatch: 1 },
    settings: {
      preferences: { ...(order && { geminiAccessOrder: order }) },
      models: [],
      entitlements: entitlements(credits),
    },
    projects: [
      {
        id: "garden",
        name: "Garden",
        cwd: "/garden",
        createdAt: "2027-01-01",
        storageMode: "local",
        available: false,
        replicas: [{ deviceId: "mill", workspaceId: "ws_mill", online: false }],
      },
    ],
    devices: [{ deviceId: "mill", online: false }],
    key: { hasKey, more: true },
  });

test.each([
  [{ hasKey: true, credits: 5 }, { connected: true }, "google-subscription"],
  [{ hasKey: true, credits: 5 }, { connected: false }, "google-api"],
  [{ credits: 5, order: ["google-api", "zundra-credits"] }, { connected: true }, "zundra-credits"],
  [{}, { connected: false }, null],
])("with %j and %j, %s pays", (given, google, payer) => {
  const googleAccount = { localSupported: true };
  const { settings } = withDeviceAccounts(configuration(given), { googleAccount, google });
  expect(settings.billingSource).toBe(payer);
});

test("this device knows that it is there, and so are its projects", () => {
  const status = { deviceId: "mill", connected: true, mounts: [], deviceName: "Mill" };
  const { devices, projects } = withDeviceStatus(configuration(), status as never);
  expect(devices).toMatchObject([{ online: true, deviceName: "Mill" }]);
  expect(projects).toMatchObject([{ available: true, replicas: [{ online: true }] }]);
});

test("an answer of another form is refused, and unknown features count for nothing", () => {
  expect(configuration()).toMatchObject({ features: { draftPatch: 1 }, key: { hasKey: false } });
  expect(configuration().features?.queuedTurns).toBeUndefined();
  expect(() => parseWorkspaceConfiguration({ settings: {}, projects: [] })).toThrow("Invalid");
});
