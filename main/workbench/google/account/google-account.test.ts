import { randomUUID } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import {
  type EngineDouble,
  installEngineDouble,
} from "../../../../tests/doubles/engine/engine-double.ts";
import { ZundraGoogleAccount } from "./google-account.ts";

const ana = "8e43ca37701228e74983efdb";
const credentialPath = ".gemini/antigravity-cli/antigravity-oauth-token";
const second = "1.5.27";
let folder: string;
let root: string;
let programs: string;
let first: EngineDouble;
let engine: EngineDouble;
let now: number;
let accounts: ZundraGoogleAccount[];

beforeAll(() => {
  programs = mkdtempSync(join(tmpdir(), "google-account-engine-"));
  first = install("1.5.9");
}, 60_000);
afterAll(() => rmSync(programs, { recursive: true, force: true }));
beforeEach(() => {
  engine = first;
  folder = realpathSync(mkdtempSync(join(tmpdir(), "google-account-")));
  root = join(folder, "home");
  now = Date.now();
  accounts = [];
});
afterEach(async () => {
  await Promise.all(accounts.map((account) => account.stop()));
  rmSync(folder, { recursive: true, force: true });
  const faults = engine.faults();
  if (faults.length > 0) throw new Error(JSON.stringify(faults));
});

const install = (version: string) => installEngineDouble(join(programs, version), { version });

function open(): ZundraGoogleAccount {
  const account = new ZundraGoogleAccount({
    root,
    isSupported: true,
    resolve: async () => ({ binary: engine.executable, version: engine.version }),
    clock: { now: () => now, after: () => () => {} },
  });
  accounts.push(account);
  return account;
}

async function connected(): Promise<ZundraGoogleAccount> {
  const account = open();
  expect(await account.connect()).toMatchObject({ connected: true });
  await account.waitForHydration();
  return account;
}

/** A home as a chat has it. */
function sessionHome(name: string): string {
  const home = join(root, "runtime/zundra/acp/1.5.9", name, "a");
  mkdirSync(home, { recursive: true, mode: 0o700 });
  return home;
}

const accountFile = (version = "1.5.9") =>
  join(root, "runtime/zundra-terminal", version, "google-account", credentialPath);

/** What the engine does when it gets a new token. */
function renew(path: string, hours: number, email = "ana@example.com"): string {
  const expiry = new Date(now + hours * 3_600_000).toISOString();
  const text = JSON.stringify({ token: { expiry, name: path }, id_token_email: email });
  writeFileSync(path, text, { mode: 0o600 });
  return text;
}

/** All that is somewhere on the disk. */
const credentials = () =>
  !existsSync(root)
    ? []
    : (readdirSync(root, { recursive: true }) as string[]).filter((name) =>
        name.includes("-token"),
      );

const contents = () => credentials().map((name) => readFileSync(join(root, name), "utf8"));

const starts = () => engine.record("start").length;

test("a sign-in is done before the plan is known, and holds after a restart", async () => {
  const account = open();
  const count = starts();
  const told: unknown[] = [];
  account.on("changed", (state) => told.push(state));
  const [one, other] = [account.connect(), account.connect()];
  expect(await one).toEqual({ connected: true, email: "ana@example.com" });
  expect(await other).toEqual(await one);
  expect(account.identity()).toBe(ana);
  await account.waitForHydration();
  expect(account.snapshot()).toMatchObject({ connected: true, tier: "Google AI Pro" });
  expect(told).toMatchObject([{ signingIn: true }, { connected: true }, { tier: "Google AI Pro" }]);
  expect(starts()).toBe(count + 1);
  expect(statSync(accountFile()).mode & 0o777).toBe(0o600);

  const later = open();
  expect(later.snapshot()).toEqual({ connected: false });
  expect(await later.inspect()).toMatchObject({ connected: true, tier: "Google AI Pro" });
  await later.inspect();
  expect(starts()).toBe(count + 2);
});

test.each([
  ["signInRefused", "Google sign-in could not complete. Retry the official login."],
  ["noCredential", "Google sign-in could not complete. Retry the official login."],
  ["openCredential", "Google sign-in could not complete. Retry the official login."],
])("a sign-in with the trouble %s leaves the account disconnected", async (name, detail) => {
  engine.strike({ name });
  expect(await open().connect()).toEqual({ connected: false, detail });
});

test("only Google's own word disconnects an account, not an engine without an answer", async () => {
  await connected();
  const account = open();
  expect(account.mayBeConnected).toBe(true);
  engine.strike({ name: "dies", at: "session/new" });
  expect(await account.inspect()).toMatchObject({ connected: true });
  const count = starts();
  await account.inspect();
  expect(starts()).toBe(count);

  now += 61_000;
  engine.strike({ name: "signedOut" });
  expect(await account.inspect()).toMatchObject({ connected: false });
  now += 61_000;
  engine.strike({ name: "dies", at: "session/new" });
  expect(await account.inspect()).toMatchObject({ connected: false });
  expect(account.mayBeConnected).toBe(false);
  now += 61_000;
  expect(await account.inspect()).toMatchObject({ connected: true });
});

test("settings learn of the account without waiting for its engine", async () => {
  await connected();
  engine.strike({ name: "silent", at: "initialize" });
  expect(await open().readSettingsState()).toMatchObject({
    connected: true,
    email: "ana@example.com",
  });
});

test("a stopped sign-in ends at once, and the next one works", async () => {
  engine.strike({ name: "signInSlow" });
  const account = open();
  const heard = engine.record("received").length;
  const attempt = account.connect();
  await expect.poll(() => engine.record("received").length).toBe(heard + 2);
  expect(await account.readSettingsState()).toMatchObject({ signingIn: true });
  await account.stop();
  expect(await attempt).toMatchObject({ connected: false, signingIn: false });
  expect(await account.connect()).toMatchObject({ connected: true });
});

test.each([false, true])(
  "a sign-in stopped when the engine has just stored a credential connects nothing; known before: %s",
  async (isKnown) => {
    if (isKnown) await connected();
    const before = contents();
    engine.strike({ name: "otherAccount" });
    engine.strike({ name: "slow", at: "authenticate", value: 60_000 });
    const account = open();
    const attempt = account.connect();
    const stored = () => existsSync(accountFile()) && readFileSync(accountFile(), "utf8");
    await expect.poll(stored).toContain("other-ana@example.com");
    renew(`${accountFile()}.new`, 9);
    await account.stop();
    expect(await attempt).toMatchObject({ connected: false });
    expect(contents()).toEqual(before);
  },
);

test("a sign-in that is given up while it waits for a check never begins", async () => {
  await connected();
  const count = starts();
  const account = open();
  void account.inspect();
  const attempt = account.connect();
  await account.stop();
  expect(await attempt).toMatchObject({ connected: false });
  expect(starts()).toBe(count);
});

test("a newer engine works with the credential of the older one", async () => {
  await connected();
  const before = readFileSync(accountFile(), "utf8");
  engine = install(second);
  const account = open();
  expect(await account.inspect()).toMatchObject({ connected: true });
  expect(readFileSync(accountFile(second), "utf8")).toBe(before);

  engine.strike({ name: "renews" });
  expect(await open().inspect()).toMatchObject({ connected: true });
  expect(readFileSync(accountFile(), "utf8")).toBe(readFileSync(accountFile(second), "utf8"));
  expect(readFileSync(accountFile(), "utf8")).not.toBe(before);
});

test("what an engine has renewed in its turn becomes the account's, once", async () => {
  const account = await connected();
  const before = readFileSync(accountFile(), "utf8");
  const homes = ["one", "two", "three"].map(sessionHome);
  const [one, two, three] = homes.map((home) => join(home, credentialPath)) as [
    string,
    string,
    string,
  ];
  const release = await account.prepareSession(homes[0]!, ana, "1.5.9");
  expect(readFileSync(one, "utf8")).toBe(before);
  expect(await release()).toBe(false);

  const again = await account.prepareSession(homes[0]!, ana, "1.5.9");
  const renewed = renew(one, 5);
  chmodSync(one, 0o600);
  // So ends a second sign-in that the user has given up, or the program itself.
  await account.stop();
  expect(await again()).toBe(true);
  expect(await again()).toBe(false);
  expect(readFileSync(accountFile(), "utf8")).toBe(renewed);

  // What a running turn has renewed is handed to the next one; an older copy isn't.
  const running = await account.prepareSession(homes[1]!, ana, "1.5.9");
  expect(readFileSync(two, "utf8")).toBe(renewed);
  const newest = renew(two, 9);
  renew(one, 2);
  await account.prepareSession(homes[2]!, ana, "1.5.9");
  expect(readFileSync(three, "utf8")).toBe(newest);
  expect(await running()).toBe(false);

  // Another account's credential is never taken.
  const foreign = await account.prepareSession(homes[1]!, ana, "1.5.9");
  renew(two, 20, "eve@example.com");
  expect(await foreign()).toBe(false);
  expect(readFileSync(accountFile(), "utf8")).toBe(newest);
});

test("a disconnect leaves nothing behind, not even with a running turn", async () => {
  const account = await connected();
  account.recordUsage(ana, "ana@example.com", {
    checkedAt: new Date(now).toISOString(),
    quotas: [],
  });
  const homes = [sessionHome("one"), sessionHome("two")];
  await account.prepareSession(homes[0]!, ana, "1.5.9");
  const release = await account.prepareSession(homes[1]!, ana, "1.5.9");
  const copy = join(homes[1]!, credentialPath);
  // Killed writes are there, our own and the engine's, and the last update has left an older engine's home.
  for (const path of [accountFile(), copy]) renew(`${path}.${randomUUID()}.tmp`, 9);
  renew(`${copy}.new`, 9);
  mkdirSync(dirname(accountFile("1.5.3")), { recursive: true });
  renew(accountFile("1.5.3"), 9);
  const count = starts();
  await account.disconnect();
  expect(account.snapshot()).toEqual({ connected: false });
  expect(credentials()).toEqual([]);
  expect(readdirSync(root)).toEqual(["runtime"]);
  expect(await account.inspect()).toEqual({ connected: false });
  expect(await account.readSettingsState()).toEqual({ connected: false });
  expect(starts()).toBe(count);

  // The turn goes on, gets a new token, and ends when the user is connected again.
  renew(copy, 9);
  expect(await account.connect()).toMatchObject({ connected: true });
  expect(await release()).toBe(false);
  expect(credentials()).toHaveLength(1);
});

test.each([
  ["is damaged", "{", true],
  ["is missing", undefined, true],
  ["has another form", JSON.stringify({ format: 2, paths: [] }), false],
])("a disconnect finds all copies when their list %s", async (_name, list, canGoOn) => {
  const account = await connected();
  await account.prepareSession(sessionHome("one"), ana, "1.5.9");
  await account.prepareSession(sessionHome("linked/two/acp/1.5.9"), ana, "1.5.9");
  const registry = join(root, "google-account-sessions.json");
  if (list === undefined) rmSync(registry);
  else writeFileSync(registry, list);
  // Another turn begins a new list, which knows of the older copies. One of a newer program stays.
  const next = account.prepareSession(sessionHome("three"), ana, "1.5.9");
  expect((await Promise.allSettled([next]))[0]?.status === "fulfilled").toBe(canGoOn);
  await account.disconnect();
  expect(credentials()).toEqual([]);
  expect(readdirSync(root)).toEqual(["runtime"]);
});

test("a credential about to end is renewed by a running turn, or else by the engine", async () => {
  const account = await connected();
  const release = await account.prepareSession(sessionHome("one"), ana, "1.5.9");
  const copy = join(sessionHome("one"), credentialPath);
  const count = starts();
  now += 50 * 60_000;
  await account.inspect();
  expect(starts()).toBe(count);
  now += 4 * 60_000;
  renew(accountFile(), 0.02);
  const renewed = renew(copy, 1);
  expect(await account.inspect()).toMatchObject({ connected: true });
  expect(readFileSync(accountFile(), "utf8")).toBe(renewed);
  expect(starts()).toBe(count);

  renew(accountFile(), 0.02);
  rmSync(copy);
  await account.inspect();
  await account.inspect();
  expect(starts()).toBe(count + 1);
  await release();
});

test("a home outside the program's own, and another account, get no credential", async () => {
  const account = await connected();
  const elsewhere = join(folder, "elsewhere");
  mkdirSync(elsewhere);
  await expect(account.prepareSession(elsewhere, ana, "1.5.9")).rejects.toThrow(
    "Invalid private Google session destination.",
  );
  const home = sessionHome("one");
  await expect(account.prepareSession(home, "0".repeat(24), "1.5.9")).rejects.toThrow(
    "The Google account or engine changed before the turn started. Retry the message.",
  );
  renew(accountFile(), 9, "eve@example.com");
  await expect(account.prepareSession(home, ana, "1.5.9")).rejects.toThrow(
    "The Google account changed before the turn started. Retry the message.",
  );
  expect(account.snapshot()).toEqual({
    connected: false,
    detail: "The Google account changed. Refresh its connection before continuing.",
  });
  expect(existsSync(join(home, credentialPath))).toBe(false);
});
