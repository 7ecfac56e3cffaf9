import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  ada,
  MainProcess,
  settingsWith,
  signedIn,
  signedOut,
} from "../../../tests/doubles/main-process.ts";
import { ProgramDouble } from "../../../tests/doubles/program-double.ts";
import { bindChatViewCaches, chatViewCachesOf } from "./chat-view-resources.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import { createWorkspaceController } from "./workspace-controller.ts";

const status = { configured: true, appearance: "system", appVersion: "1.0.0" } as const;
const ben = { ...ada, uid: "ben", displayName: "Ben" };

beforeEach(() => vi.stubGlobal("document", { documentElement: { dataset: {} } }));
afterEach(() => vi.unstubAllGlobals());

/** A program in which Ada is signed in. */
const programOfAda = () =>
  new MainProcess({ "identity:status": () => ({ ...status, ...signedIn() }) });

/** Answers when the test says so. */
function later<Value>() {
  const answers: ((value: Value) => void)[] = [];
  const ask = () => new Promise<Value>((resolve) => answers.push(resolve));
  return { ask, answers };
}

test("the page opens without any one member of the page API", { timeout: 60_000 }, async () => {
  const members = Object.entries(new MainProcess().pageApi()).flatMap(([group, value]) => [
    group,
    ...Object.keys(value).map((member) => `${group}.${member}`),
  ]);
  const stuck: string[] = [];
  for (const member of members) {
    const store = createWorkspaceController(programOfAda().pageApi({ missing: [member] }));
    await store.boot();
    const { initialized, identity } = store.getSnapshot();
    if (!initialized && identity.error === undefined) stuck.push(member);
    store.destroy();
  }
  expect(members.length).toBeGreaterThan(200);
  expect(stuck).toEqual([]);
});

const never = () => new Promise<never>(() => undefined);

test("a workspace that is known from last time is shown while nobody answers", async () => {
  const main = programOfAda();
  const { chats } = new ProgramDouble(main);
  const { turns, ...fields } = chats.add({ id: "harbour", title: "Harbour" });
  const row = { ...fields, turnCount: 0, scheduledTaskCount: 0, hasSavedDraft: false };
  const api = main.pageApi();
  const store = createWorkspaceController({
    ...api,
    chats: { ...api.chats, list: never, get: never },
    settings: { ...api.settings, read: never },
    schedules: { ...api.schedules, list: never },
    cachedWorkspace: async () => ({
      chat: { ...fields, turns },
      requests: [],
      chats: [row],
      projects: [],
      settings: settingsWith({ appearance: "dark" }),
      hasKey: true,
    }),
  });
  await store.boot({ chat: "harbour" });
  expect(store.getSnapshot()).toMatchObject({
    initialized: true,
    selected: "harbour",
    chat: { title: "Harbour" },
    chats: [{ id: "harbour" }],
    settings: { preferences: { appearance: "dark" } },
    hasKey: true,
  });
});

test("who is signed in is what was pushed, not what was being read meanwhile", async () => {
  const { ask, answers } = later<ReturnType<typeof signedIn> & typeof status>();
  const main = new MainProcess({ "identity:status": ask });
  const store = createWorkspaceController(main.pageApi());
  const booting = store.boot();
  expect(store.boot()).toBe(booting);
  await main.tell("identity:changed", { ...signedOut, configured: true });
  answers[0]?.({ ...status, ...signedIn() });
  await booting;
  expect(store.getSnapshot()).toMatchObject({ identity: signedOut, initialized: false });
});

test.each<[string, Partial<Record<"identity:status" | "runtime:status", () => never>>, object]>([
  [
    "who is signed in",
    { "identity:status": fail },
    {
      identity: {
        status: "signed-out",
        configured: false,
        error: "Account sign-in is unavailable. Reopen Zundra and try again.",
      },
    },
  ],
  [
    "whether the engine works",
    { "runtime:status": fail },
    {
      coreSetup: {
        phase: "failed",
        error: "Workspace setup is unavailable. Reopen Zundra to try again.",
      },
    },
  ],
])("a page that can't learn %s says so", async (_what, answers, expected) => {
  const store = createWorkspaceController(new MainProcess(answers).pageApi());
  await store.boot();
  expect(store.getSnapshot()).toMatchObject(expected);
});

function fail(): never {
  throw new Error("gone");
}

test("another account finds nothing of the last one's, in one step, even if its settings can't be read", async () => {
  const main = programOfAda();
  main.answer({ "settings:read": fail });
  const store = createWorkspaceController(main.pageApi());
  await store.boot();
  store.notices.clearNotice();
  const unused = Object.keys(store.getSnapshot());
  const preferences = { ...store.getSnapshot().settings.preferences, appearance: "dark" };
  store.ui.setUi({
    chats: [{ id: "adas" }],
    draft: "Dear adas",
    replyTarget: { text: "adas" },
    navigation: { entries: [{ module: "work", chatId: "adas" }], cursor: 0 },
    search: "adas",
    shareChatId: "adas",
    projectId: "adas",
    settings: { preferences, models: [], googleSubscription: { connected: true, email: "adas" } },
  } as unknown as WorkspaceSnapshot);
  store.notices.setNotice("adas letters can't be read", true);

  const seen: string[] = [];
  store.subscribe(() => seen.push(JSON.stringify(store.getSnapshot())));
  await main.tell("identity:changed", { ...signedIn(ben), configured: true });
  await vi.waitFor(() => expect(store.getSnapshot().initialized).toBe(true));
  expect(seen.filter((snapshot) => snapshot.includes("adas"))).toEqual([]);
  expect(Object.keys(JSON.parse(seen[0] ?? "{}") as object).toSorted()).toEqual(unused.toSorted());
  expect(store.getSnapshot()).toMatchObject({
    identity: { user: { uid: "ben" } },
    windowActive: true,
    settings: { preferences: { appearance: "dark" } },
  });
  expect(main.howOften("settings:read")).toBe(2);
});

test("what the chat view has loaded goes with the account", async () => {
  const main = programOfAda();
  const store = createWorkspaceController(main.pageApi());
  const release = bindChatViewCaches(store);
  await store.boot();
  const adas = chatViewCachesOf(store);
  expect(chatViewCachesOf(store)).toBe(adas);
  await main.tell("identity:changed", { ...signedIn(ben), configured: true });
  expect(adas.active).toBe(false);
  const bens = chatViewCachesOf(store);
  release();
  expect(bens.active).toBe(false);
});

test("what can't be read at first is told, and there as soon as it can be read", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const main = programOfAda();
  main.answer({ "chats:list": fail });
  const store = createWorkspaceController(main.pageApi());
  await store.boot();
  expect(store.getSnapshot()).toMatchObject({ initialized: true, notice: { error: true } });
  await vi.advanceTimersByTimeAsync(1500);
  const chat = { id: "tides", title: "Tides", turnCount: 1, updatedAt: "2026-01-01T00:00:00Z" };
  main.answer({ "chats:list": () => [chat] as never });
  await vi.advanceTimersByTimeAsync(3000);
  expect(store.getSnapshot()).toMatchObject({ chats: [{ id: "tides" }], notice: null });
  store.destroy();
  vi.useRealTimers();
});

test("a new chat can't begin with a model that was put away", async () => {
  const main = programOfAda();
  const store = createWorkspaceController(main.pageApi());
  await store.boot();
  const models = () => store.getSnapshot().config.model;
  const before = models();
  const { preferences } = settingsWith({ enabledModels: ["gemini-4-argon"] });
  await main.tell("app:preferences", { preferences, models: [] });
  expect([before, models()]).toEqual(["gemini-4-hydrogen", "gemini-4-argon"]);
});

test("a page that has gone hears and changes nothing any more", async () => {
  const main = programOfAda();
  const store = createWorkspaceController(main.pageApi());
  await store.boot();
  const last = store.getSnapshot();
  store.destroy();
  store.destroy();
  await main.tell("identity:changed", { ...signedOut, configured: true });
  store.setNotice("Too late");
  expect(store.getSnapshot()).toBe(last);
});
