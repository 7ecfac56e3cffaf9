import { EventEmitter, once } from "node:events";
import {
  chmodSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import type { IdentityState } from "@zundra/protocol/records/identity";
import { testSettings } from "@zundra/protocol/settings";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { GOOGLE_WORKSPACE_SCOPES } from "./google-scopes.ts";
import { answerAs, LocalAccounts, signInAs } from "./testing/local-accounts.ts";

const minute = 60_000;
const hour = 60 * minute;
const notRestored = "Your saved session could not be restored. Sign in again.";

let accounts: LocalAccounts;
let sessionFile: string;
beforeEach(() => {
  accounts = new LocalAccounts({ scopes: ["openid", ...Object.values(GOOGLE_WORKSPACE_SCOPES)] });
  sessionFile = join(accounts.home, "account-session.json");
});
afterEach(async () => {
  vi.useRealTimers();
  await accounts.close();
});

const isRenewal = (input: Parameters<typeof fetch>[0]) =>
  new Request(input).url.includes("/v1/token");
const stored = () => JSON.parse(readFileSync(sessionFile, "utf8")) as Record<string, unknown>;
const edit = (change: object) =>
  writeFileSync(sessionFile, JSON.stringify({ ...stored(), ...change }));

const entitlementsOf = (firebaseUid: string, balance: number): EntitlementSummary => ({
  firebaseUid,
  internalUid: "1",
  planId: "pro",
  planName: "Pro",
  subscriptionStatus: "active",
  status: "active",
  updatedAt: "2026-01-01T00:00:00.000Z",
  credits: { balance, buckets: {} },
});

test("who has signed in stays so after a restart, and pages learn no token", async () => {
  const first = await accounts.start();
  expect(await first.identity.restore()).toEqual({ status: "signed-out", user: null });
  expect(existsSync(sessionFile)).toBe(false);

  expect(await signInAs("Ana", first)).toContain("completed=1");
  const state = first.identity.getState();
  expect(state).toMatchObject({ status: "signed-in", user: { displayName: "Ana", email: null } });
  expect(JSON.stringify(state)).not.toContain("eyJ");
  expect(lstatSync(sessionFile).mode & 0o777).toBe(0o600);
  await first.identity.stop();
  // As when quitting has failed, and the program goes on.
  expect(await first.identity.restore()).toEqual(state);
  await first.identity.stop();

  const second = await accounts.start();
  expect(await second.identity.restore()).toEqual(state);
  expect(await second.identity.signOut()).toEqual({ status: "signed-out", user: null });
  expect(existsSync(sessionFile)).toBe(false);
  await expect(second.identity.requireSignedIn()).rejects.toThrow("Sign in to continue.");
});

describe("a saved session", () => {
  beforeEach(async () => {
    const { identity, ...rest } = await accounts.start();
    await signInAs("Ana", { identity, ...rest });
    await identity.stop();
  });

  test.each([
    ["has expired", 2 * hour],
    ["is from the future, since the clock was ahead", -5 * hour],
  ])("whose token %s is renewed, and keeps what Google granted", async (_name, later) => {
    const before = stored();
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + later });
    const { identity } = await accounts.start();
    expect(await identity.restore()).toMatchObject({
      status: "signed-in",
      googleScopes: ["openid"],
    });
    expect(stored()).toEqual({
      ...before,
      idToken: expect.not.stringMatching(String(before["idToken"])),
    });
  });

  test("survives a service that is down at start", async () => {
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * hour });
    const offline = await accounts.start({ fetchImpl: () => Promise.reject(new Error("offline")) });
    expect(await offline.identity.restore()).toMatchObject({ error: notRestored });
    const { identity } = await accounts.start();
    expect(await identity.restore()).toMatchObject({ status: "signed-in" });
  });

  test("of this computer's own accounts counts for nothing once a real project is configured", async () => {
    const configPath = join(accounts.home, "real.json");
    const { projectId, webAuthDomain: authDomain, projectNumber } = testSettings.identity;
    const apiKey = `AIza${"k".repeat(35)}`;
    const appId = `1:${projectNumber}:web:1`;
    writeFileSync(configPath, JSON.stringify({ projectId, authDomain, apiKey, appId }));
    const { settings } = await accounts.project();
    const { identity } = await accounts.start({
      configPath,
      settings: testSettings,
      // Even if both had the same keys, and nobody has these, the account would be another project's.
      fetchImpl: async (input) =>
        isRenewal(input)
          ? Response.json({}, { status: 400 })
          : fetch(settings.identity.keySetAddress),
    });
    expect(await identity.restore()).toMatchObject({ status: "signed-out", error: notRestored });
    await expect(identity.verifyToken(String(stored()["idToken"]))).rejects.toThrow("iss");
  });

  test.each<[string, boolean, () => void]>([
    [
      "a link",
      true,
      () => (
        renameSync(sessionFile, `${sessionFile}.real`),
        symlinkSync(`${sessionFile}.real`, sessionFile)
      ),
    ],
    ["open to others", true, () => chmodSync(sessionFile, 0o640)],
    [
      "cut short",
      true,
      () => writeFileSync(sessionFile, readFileSync(sessionFile).subarray(0, 40)),
    ],
    ["of a newer format", true, () => edit({ format: 2 })],
    ["with an endless token", true, () => edit({ refreshToken: "t".repeat(20_001) })],
    ["of another account than its token", false, () => edit({ uid: "somebody" })],
    [
      "with a forged token",
      false,
      () =>
        edit({
          idToken: `${String(stored()["idToken"]).slice(0, -8)}AAAAAAAA`,
          refreshToken: "none",
        }),
    ],
  ])(
    "that is %s signs nobody in, and doesn't stand in the way",
    async (_name, isForeign, damage) => {
      damage();
      const damaged = readFileSync(sessionFile, "utf8");
      const program = await accounts.start();
      expect(await program.identity.restore()).toEqual({
        status: "signed-out",
        user: null,
        error: notRestored,
      });
      expect(readFileSync(sessionFile, "utf8")).toBe(damaged);

      expect(await signInAs("Ben", program)).toContain("completed=1");
      expect(await (await accounts.start()).identity.restore()).toMatchObject({
        user: { displayName: "Ben" },
      });
      const preserved = readdirSync(accounts.home).filter((name) => name.includes("preserved"));
      expect(preserved.map((name) => readFileSync(join(accounts.home, name), "utf8"))).toEqual(
        isForeign ? [damaged] : [],
      );
    },
  );

  test("that somebody else changes is never replaced behind their back, nor in the way for good", async () => {
    const program = await accounts.start();
    await program.identity.restore();
    edit({ note: "mine" });
    const changed = readFileSync(sessionFile, "utf8");
    await expect(program.identity.refreshIdToken(true)).rejects.toThrow(
      "Account data changed during sign-in and was preserved.",
    );
    expect(readFileSync(sessionFile, "utf8")).toBe(changed);
    expect(await signInAs("Ana", program)).toContain("completed=1");

    writeFileSync(sessionFile, changed);
    await expect(program.identity.signOut()).rejects.toThrow("Changed account data was preserved.");
    expect(program.identity.getState().error).toBe(
      "Changed account data was preserved. Sign-in needs attention.",
    );
    expect(readFileSync(sessionFile, "utf8")).toBe(changed);
    expect(await signInAs("Ana", program)).toContain("completed=1");
  });
});

describe("a signed-in user", () => {
  test("who picks another account is never shown with what belongs to the first", async () => {
    const changes: string[] = [];
    const program = await accounts.start({
      beforeAccountChange: async (next, previous) => {
        const saved = existsSync(sessionFile) ? stored()["uid"] : undefined;
        changes.push(
          `${previous?.displayName} → ${next.displayName}, saved: ${saved === previous?.uid}`,
        );
      },
    });
    const { identity } = program;
    await signInAs("Ana", program);
    const ana = identity.getState().user?.uid ?? "";
    identity.setEntitlements(entitlementsOf(ana, 500));
    identity.setEntitlements(entitlementsOf("somebody", 7));
    await signInAs("Ana", program);
    expect(identity.getState().entitlements?.credits.balance).toBe(500);

    const states: IdentityState[] = [];
    identity.on("changed", (state) => states.push(state));
    await signInAs("Ben", program);
    expect(
      states.map(({ user, entitlements }) => [user?.displayName, entitlements?.credits.balance]),
    ).toEqual([["Ben", undefined]]);
    expect(changes).toEqual(["undefined → Ana, saved: true", "Ana → Ben, saved: true"]);
  });

  test("is not brought back by a renewal that ends after another account came", async () => {
    const slowNetwork = new EventEmitter();
    let isSlow = false;
    const program = await accounts.start({
      fetchImpl: async (input, init) => {
        const response = await fetch(input, init);
        if (isSlow && isRenewal(input)) {
          isSlow = false;
          await once(slowNetwork, "arrived");
        }
        return response;
      },
    });
    const { identity, opened } = program;
    await signInAs("Ana", program);
    await identity.begin();
    isSlow = true;
    const late = identity.refreshIdToken(true).catch((error: unknown) => error);
    await vi.waitFor(() => expect(isSlow).toBe(false));
    await answerAs("Ben", opened.at(-1) ?? "");
    slowNetwork.emit("arrived");
    expect(String(await late)).toContain("Sign in to continue.");
    expect(identity.getState().user?.displayName).toBe("Ben");
    expect(stored()["uid"]).toBe(identity.getState().user?.uid);
  });

  test("gets a new token in time, once for all who ask, and hears when there is none", async () => {
    vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
    let renewals = 0;
    let isDown = false;
    const program = await accounts.start({
      fetchImpl: async (input, init) => {
        if (isDown) throw new Error("offline");
        renewals += isRenewal(input) ? 1 : 0;
        return fetch(input, init);
      },
    });
    const { identity } = program;
    await signInAs("Ana", program);
    renewals = 0;
    const renewed = once(identity, "changed");
    // Tokens tell their end in whole seconds.
    vi.advanceTimersByTime(55 * minute - 1000);
    expect(renewals).toBe(0);
    vi.advanceTimersByTime(1000);
    await renewed;
    vi.setSystemTime(Date.now() + 56 * minute);
    const again = once(identity, "changed");
    const token = stored()["idToken"];
    expect(Array.from({ length: 10 }, () => identity.getIdToken())).toEqual(Array(10).fill(token));
    await again;
    expect(renewals).toBe(2);

    isDown = true;
    vi.setSystemTime(Date.now() + hour);
    expect(identity.signedIn).toBe(false);
    const lost = once(identity, "changed");
    vi.advanceTimersByTime(hour);
    expect(await lost).toEqual([
      {
        status: "signed-out",
        user: null,
        error: "Your session needs attention. Sign in again to continue.",
      },
    ]);
  });

  test("is asked for more of Google only when that is needed, and keeps access to it", async () => {
    const program = await accounts.start();
    const { identity, opened } = program;
    const { calendar, tasks } = GOOGLE_WORKSPACE_SCOPES;
    await signInAs("Ana", program);
    await expect(identity.getGoogleAccessToken([calendar])).rejects.toThrow(
      "Connect your Google Workspace permissions",
    );
    await identity.begin("google", [calendar]);
    expect(identity.getState().status).toBe("signed-in");
    await answerAs("Ana", opened.at(-1) ?? "");
    expect([
      identity.hasGoogleScopes(`${calendar}.events openid`),
      identity.hasGoogleScopes([calendar, tasks]),
    ]).toEqual([true, false]);

    const token = await identity.getGoogleAccessToken(`${calendar}.events`);
    vi.useFakeTimers({ toFake: ["Date"], now: Number(stored()["googleExpiresAt"]) - 61_000 });
    expect(await identity.getGoogleAccessToken([calendar])).toBe(token);
    vi.setSystemTime(Date.now() + 2000);
    const [renewed, shared] = await Promise.all([
      identity.getGoogleAccessToken(),
      identity.getGoogleAccessToken(),
    ]);
    expect(renewed).toBe(shared);
    expect(renewed).not.toBe(token);
    expect(identity.getState().googleScopes).toContain(calendar);
  });
});

describe("a sign-in", () => {
  test("that is cancelled, replaced or never answered ends by itself", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const { identity, opened } = await accounts.start();
    expect(await identity.begin()).toEqual({ status: "signing-in", user: null });
    await identity.begin();
    await expect(fetch(opened[0] ?? "")).rejects.toThrow("fetch failed");
    expect(await identity.cancel()).toEqual({ status: "signed-out", user: null });
    await expect(fetch(opened[1] ?? "")).rejects.toThrow("fetch failed");

    await identity.begin();
    const ended = once(identity, "changed");
    vi.advanceTimersByTime(8 * minute);
    expect(await ended).toEqual([{ status: "signed-out", user: null }]);
    expect(vi.getTimerCount()).toBe(0);
  });

  test("says so when it can't begin", async () => {
    const closed = await accounts.start({
      openExternal: () => Promise.reject(new Error("no browser")),
    });
    await expect(closed.identity.begin()).rejects.toThrow(
      "The browser sign-in page could not be opened.",
    );
    expect(closed.identity.getState()).toEqual({ status: "signed-out", user: null });
    const unknown = await accounts.start({ settings: testSettings });
    await expect(unknown.identity.begin()).rejects.toThrow(
      "Zundra sign-in configuration is unavailable.",
    );
    expect(unknown.identity.configured).toBe(false);
  });
});
