import { beforeEach, expect, test } from "vitest";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { addDrawn } from "../../tests/doubles/drawn-window.ts";
import { OpenWindows } from "../open-windows.ts";
import { ProgramLife } from "../program-life.ts";
import { OutsideRequests } from "./outside-requests.ts";

const models = { kind: "settings", tab: "models" };
const about = { kind: "settings", tab: "about" };

let desktop: FakeShell;
let windows: OpenWindows;
let life: ProgramLife;
let requests: OutsideRequests;

beforeEach(() => {
  desktop = fakeShell();
  windows = new OpenWindows();
  life = new ProgramLife();
  requests = new OutsideRequests({ windows, life, createWindow: openWindow });
});

const openWindow = async () => addDrawn(windows, { window: desktop.openWindow() });

/** What a start-up does when it has come to its first window. */
async function openFirstWindow(): Promise<void> {
  life.desktopReady = true;
  requests.servePendingLink(await requests.openMainWindow(openWindow));
}

const linksOf = (window = desktop.windows[0]) => window?.contents.received("app:deep-link");

test("of what comes before the first window, the last link reaches it, once", async () => {
  await requests.open("zundra://settings/about");
  await requests.open("zundra://settings/models");
  await requests.open("zundra://auth-complete");
  expect(desktop.windows).toEqual([]);
  await openFirstWindow();
  await openFirstWindow();
  expect([linksOf(), linksOf(desktop.windows[1])]).toEqual([[[models]], []]);
});

test("requests while the first window is being made open no second one", async () => {
  life.desktopReady = true;
  const first = requests.openMainWindow(openWindow);
  await Promise.all([first, requests.open("zundra://settings/about"), requests.open(undefined)]);
  expect(desktop.windows).toHaveLength(1);
  expect(linksOf()).toEqual([[about]]);
});

test("a second start brings the window that was used last to the front", async () => {
  life.desktopReady = true;
  const [first, second] = [await openWindow(), await openWindow()];
  first.window.minimize();
  first.window.focus();
  await requests.open(undefined);
  expect([first.window.isMinimized(), first.window.isVisible()]).toEqual([false, true]);
  expect(second.window.isVisible()).toBe(false);
  first.window.close();
  await requests.open(undefined);
  expect(second.window.isVisible()).toBe(true);
});

test("a page that has only loaded gets its link when it listens, once", async () => {
  await openFirstWindow();
  const [page] = desktop.windows;
  page?.contents.startLoading();
  await requests.open("zundra://settings/models");
  page?.contents.finishLoading();
  expect(linksOf()).toEqual([]);
  windows.main?.inbox.pageReady();
  windows.main?.inbox.pageReady();
  expect(linksOf()).toEqual([[models]]);
});

test("an assistant's link goes to the window with its chat, any other to a workspace window", async () => {
  await openFirstWindow();
  const chatId = `botchat_${"0a".repeat(16)}`;
  const window = desktop.openWindow();
  addDrawn(windows, { window, account: "ada", chatId });
  window.focus();
  await requests.open(`zundra://chat/${chatId}`);
  await requests.open("zundra://chat/c1");
  expect(linksOf(window)).toEqual([[{ kind: "chat", chatId }]]);
  expect(linksOf()).toEqual([[{ kind: "chat", chatId: "c1" }]]);
});

test("nothing is shown any more while the program quits", async () => {
  life.desktopReady = true;
  life.quitting = true;
  await requests.open("zundra://settings/models");
  expect(desktop.windows).toEqual([]);
});
