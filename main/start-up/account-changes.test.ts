import { EventEmitter } from "node:events";
import type { IdentityState } from "@zundra/protocol/records/identity";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { OpenWindows } from "../open-windows.ts";
import { ProgramLife } from "../program-life.ts";
import { followAccount } from "./account-changes.ts";

let desktop: FakeShell;
let windows: OpenWindows;
let steps: string[];
let endAllWork: () => Promise<void>;
let publish: (state: Partial<IdentityState>) => void;

const user = (uid: string) => ({
  uid,
  displayName: uid,
  email: null,
  emailVerified: false,
  photoURL: null,
});

beforeEach(() => {
  desktop = fakeShell();
  windows = new OpenWindows();
  windows.add({ window: desktop.openWindow() });
  steps = [];
  endAllWork = async () => void steps.push("end");
  const identity = Object.assign(new EventEmitter<{ changed: [IdentityState] }>(), {
    configured: true,
    local: true,
  });
  followAccount({
    identity,
    windows,
    life: new ProgramLife(),
    sync: { syncAccountEntitlements: async () => void steps.push("sync") },
    ends: { endAllWork: () => endAllWork() },
    clearNotices: () => void steps.push("clear"),
  });
  publish = (state) => identity.emit("changed", { status: "signed-in", user: null, ...state });
});
afterEach(() => vi.restoreAllMocks());

const received = (channel: string) => desktop.windows[0]?.contents.received(channel);

test("an account's windows and notices go with it, and its plan is asked for once", async () => {
  const entitlements = { firebaseUid: "ada" } as NonNullable<IdentityState["entitlements"]>;
  publish({ user: user("ada") });
  publish({ user: user("ada"), entitlements });
  const cloud = desktop.openWindow();
  windows.add({ window: cloud, account: "ada" });
  publish({ status: "signing-in" });
  expect([cloud.isDestroyed(), ...steps]).toEqual([false, "sync"]);
  publish({ user: user("eve"), entitlements });
  expect([cloud.isDestroyed(), ...steps]).toEqual([true, "sync", "clear", "sync"]);
  publish({ status: "signed-out" });
  await vi.waitFor(() => expect(steps.slice(3)).toEqual(["clear", "end"]));
  expect(received("identity:changed")).toHaveLength(5);
});

test("every page hears when something of the old account could not be ended", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  endAllWork = () => Promise.reject(new Error("no"));
  publish({ status: "signed-out" });
  await vi.waitFor(() => expect(received("lifecycle:error")).toHaveLength(1));
});
