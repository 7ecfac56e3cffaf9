import type { DeviceEnrollment, GoogleUsageRecord } from "@zundra/protocol/records/google-account";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudDevice } from "../../../tests/doubles/cloud-device.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { googleAccountGroup } from "./google-account-group.ts";
import { isFresh } from "./subscription-device.ts";

const all = serviceForTests();
const email = "ada@example.org";
let ends: (() => void)[] = [];
beforeEach(() => {
  ends = [];
});
afterEach(() => ends.forEach((end) => end()));

/** A computer of the account, with a Google subscription unless it has none. */
async function computer(deviceId: string, localSupported = true) {
  const client = await new CloudDevice(all.service).open();
  const from = { uid: "ada", client, isCurrent: () => true } as CloudAccount;
  let stored: DeviceEnrollment | null = null;
  const usage: GoogleUsageRecord = { checkedAt: new Date().toISOString(), quotas: [] };
  const googleAccount = {
    localSupported,
    relayCredential: async (_uid: string, value?: DeviceEnrollment | null) => {
      if (value !== undefined) stored = value;
      return stored;
    },
    linkedText: async (_uid: string, { text }: { text: string }) => `${text}!`,
    refresh: async () => ({ connected: true, email }),
    connect: async () => ({ connected: true, email }),
    disconnect: async () => ({ connected: false }),
    usage: async () => usage,
  };
  const context = {
    host: { googleAccount },
    deviceId,
    signedIn: () => from,
    configuration: { invalidate: () => undefined },
    onAccount: (begin: (account: CloudAccount) => void) => begin(from),
    onDispose: (end: () => void) => ends.push(end),
  } as unknown as FacadeContext;
  ends.push(() => client.dispose());
  return { google: googleAccountGroup(context).googleAccount!, usage, host: googleAccount };
}

test("one computer's subscription answers for all, and they hear what is left of it", async () => {
  const laptop = await computer("laptop", false);
  await expect(laptop.google.usage!()).rejects.toThrow("Open Zundra Desktop");
  const desktop = await computer("desktop");
  await desktop.google.connect!();
  await vi.waitUntil(() => all.ada.subscription.isOnline);
  await expect(laptop.google.usage!()).rejects.toThrow("has not yet been reported");

  all.ada.subscription.requests.push({ id: "1", request: { text: "Hello" } });
  await desktop.google.usage!();
  await vi.waitFor(async () => {
    await desktop.google.connect!();
    expect(all.ada.subscription.answers.get("1")).toEqual({ text: "Hello!" });
  });
  expect(await laptop.google.usage!()).toEqual(desktop.usage);
});

const serving = () => (all.ada.subscription.state as { deviceId: unknown }).deviceId;

test("the computer that was chosen last serves, and the one before leaves it to that one", async () => {
  const [first, second] = [await computer("first"), await computer("second")];
  await first.google.connect!();
  await second.google.connect!();
  expect(serving()).toBe("first");
  await second.google.useThisDevice!();
  expect(serving()).toBe("second");

  await first.google.usage!();
  await vi.waitFor(async () => expect(await first.host.relayCredential("ada")).toBeNull());
  await first.google.connect!();
  expect(serving()).toBe("second");
  await second.google.disconnect!();
  expect(serving()).toBeNull();
});

test("a code from elsewhere makes this computer the one that serves", async () => {
  const laptop = await computer("laptop", false);
  const desktop = await computer("desktop");
  const { pairCode = "" } = await laptop.google.connect!();
  await desktop.google.pairDevice!(` ${pairCode.toUpperCase()} `);
  expect(await laptop.google.refresh!()).toMatchObject({ connected: true, online: true });
});

const now = Date.parse("2030-01-01T12:00:00Z");
const quota = (resetAt: string) => ({ label: "Pro", resetAt });
test.each([
  ["2030-01-01T11:50:00Z", [quota("2030-01-01T13:00:00Z"), { label: "Flash" }], true],
  ["2030-01-01T11:44:00Z", [], false],
  ["2030-01-01T11:59:00Z", [quota("2030-01-01T12:00:00Z")], false],
  ["soon", [], false],
])("what was left at %s with %j still holds: %s", (checkedAt, quotas, expected) => {
  expect(isFresh({ checkedAt, quotas }, now)).toBe(expected);
});
