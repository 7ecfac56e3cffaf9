import { defaultPreferences } from "../preferences/preferences.ts";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { expect, test } from "vitest";
import { ProgramLife } from "../program-life.ts";
import { openOutsideApps, type OutsideAppsStart } from "./outside-apps.ts";

test.each([
  { has: "nothing", hasGoogleAccount: false, reason: "Sign in with your Google Account" },
  { has: "a plan with Google", hasGoogleAccount: true, reason: "applies only to the Zundra agent" },
  { has: "no credits", entitlements: {}, hasGoogleAccount: false, reason: "Out of Zundra credits" },
])("whoever has $has hears why outside apps get no Gemini", async ({ reason, ...user }) => {
  const later = () => ({
    billing: {
      isCustomKeyPrioritized: () => false,
      hasCloudCreditsAvailable: () => false,
      readKey: () => null,
    },
    identity: { getState: () => ({ entitlements: user.entitlements }) },
    hasGoogleAccount: () => user.hasGoogleAccount,
  });
  const { operations } = openOutsideApps({
    home: "/nowhere",
    life: new ProgramLife(),
    preferences: { current: defaultPreferences() },
    geminiAddress: undefined,
    gatewayPorts: { claude: 0, codex: 0 },
    later: later as unknown as OutsideAppsStart["later"],
  });
  const start = operations.flatMap((group) => ("gateway:start" in group ? [group] : []))[0];
  await expect(start?.["gateway:start"](pageCaller())).rejects.toThrow(reason);
});
