import type { BrowserHandover, BrowserTabState } from "@zundra/protocol/records/browser";
import { expect, test } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import { browserHandoverTarget, type HandoverTarget } from "./handover-target.ts";

const asked = (chatId: string, more: Partial<BrowserHandover> = {}): BrowserHandover => ({
  id: "step",
  chatId,
  turnId: "turn",
  tabId: "tab",
  url: "https://hire.example/sign-in",
  reason: "login_required",
  summary: "Sign in once in Canvas to continue.",
  ...more,
});

const tab: BrowserTabState = {
  id: "tab",
  url: "https://hire.example/sign-in",
  title: "",
  automation: true,
  loading: false,
  hasDocument: true,
  canGoBack: false,
  canGoForward: false,
  audible: false,
  muted: false,
  zoomFactor: 1,
};

async function openWithChats() {
  const opened = await openPageStore({ missing: ["localBridge"] });
  const { main, store, program } = opened;
  const shown = program.chats.add({ title: "Tents" });
  const other = program.chats.add({ title: "Tides" });
  await store.chatList.refreshList();
  await store.chats.selectChat(shown.id);
  const answers: unknown[] = [];
  let isDone = false;
  main.answer({
    "browser:handover-reveal": () => true,
    "browser:handover-answer": (...answer) => {
      answers.push(answer);
      return isDone;
    },
  });
  return { ...opened, shown, other, answers, finish: () => (isDone = true) };
}

test("a page that waits for its user is shown beside its own chat alone", async () => {
  const { main, store, shown, other } = await openWithChats();
  await main.tell("browser:handover", asked(other.id, { id: "elsewhere" }));
  await settled();
  expect(store.getSnapshot().canvasOpen).toBe(false);
  // Another window has the page.
  const beside = asked(shown.id, { id: "beside", tabId: "beside" });
  await main.tell("browser:handover", beside);
  await settled();
  expect(await store.handovers.revealBrowserHandover(beside)).toBe(true);
  expect(store.getSnapshot().canvasOpen).toBe(false);
  store.browser.tabChanged(tab);
  await main.tell("browser:handover", asked(shown.id));
  await settled();
  const { canvasItem } = store.getSnapshot();
  expect(canvasItem).toMatchObject({ browserTabId: "tab", title: "hire.example" });
});

test("a step stays open until it is done, and older news don't open it again", async () => {
  const { main, store, shown, answers, finish } = await openWithChats();
  await main.tell("browser:handover", asked(shown.id));
  const step = () => store.getSnapshot().browserHandovers[0];
  expect(await store.handovers.answerBrowserHandover("step", "continue")).toBe(false);
  expect(step()).not.toHaveProperty("resolved");
  finish();
  expect(await store.handovers.answerBrowserHandover("step", "continue")).toBe(true);
  expect(answers.at(-1)).toEqual([shown.id, "step", "continue"]);
  store.handovers.syncBrowserHandovers([asked(shown.id)]);
  expect(step()).toMatchObject({ resolved: "continue" });
});

const browser = { revealHandover: async () => true };
const bridge = { localBridge: { status: async () => ({ deviceId: "laptop" }) } } as WorkspaceApi;
const extension = (connected: boolean) =>
  ({
    ...bridge,
    cloudDevices: { deviceId: "phone" },
    browserExtension: { status: async () => ({ paired: true, enabled: true, connected }) },
  }) as unknown as WorkspaceApi;

test.each<[HandoverTarget, WorkspaceApi, string | undefined]>([
  ["native", { browser }, undefined],
  ["native", { browser, ...bridge }, "laptop"],
  ["remote", { browser, ...bridge }, undefined],
  ["remote", { browser, ...bridge }, "desk"],
  ["remote", bridge, "laptop"],
  ["extension", extension(true), "phone"],
  ["remote", extension(false), "phone"],
])("the page is %s", async (target, api, deviceId) => {
  expect(await browserHandoverTarget(api, { deviceId })).toBe(target);
});
