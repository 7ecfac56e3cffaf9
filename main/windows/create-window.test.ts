import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { ManualClock, settled } from "../../tests/doubles/manual-clock.ts";
import { type FakeShell, fakeShell, type FakeWindow } from "../../tests/doubles/desktop-shell.ts";
import { type OpenWindow, OpenWindows } from "../open-windows.ts";
import { WindowMaker, type WindowMakerOptions, type WindowRequest } from "./create-window.ts";
import type { PageBundles } from "./page-loader.ts";
import { WindowStateStore } from "./window-state.ts";

let desktop: FakeShell;
let windows: OpenWindows;
let clock: ManualClock;
let quitting: boolean;
let backgrounded: number;

beforeEach(() => {
  desktop = fakeShell();
  windows = new OpenWindows();
  clock = new ManualClock();
  quitting = false;
  backgrounded = 0;
});

function makeMaker(options: Partial<WindowMakerOptions> = {}): WindowMaker {
  return new WindowMaker({
    shell: desktop.shell,
    windows,
    clock,
    isQuitting: () => quitting,
    stateStore: undefined,
    boundsWithoutCanvas: ({ window }) => window.getNormalBounds(),
    rendererUrl: undefined,
    restoreWhenBackgrounded: () => void (backgrounded += 1),
    ...options,
  });
}

async function openWindow(
  maker = makeMaker(),
  request: WindowRequest = {},
): Promise<{ open: OpenWindow; window: FakeWindow }> {
  const open = await maker.createWindow(request);
  const window = desktop.windows.at(-1);
  if (!window) throw new Error("No window was opened.");
  return { open, window };
}

test.each([
  ["when its page is drawn", 300, 300],
  ["after 1.5 s without a page", undefined, 1500],
])("a window is shown %s, and then no more", async (_name, readyAt = 2000, shownAt) => {
  const maker = makeMaker();
  const { open, window } = await openWindow(maker);
  clock.after(readyAt, () => maker.pageReady(open, undefined));
  await clock.pass(shownAt - 1);
  expect(window.isVisible()).toBe(false);
  await clock.pass(1);
  expect(window.isVisible()).toBe(true);
  window.hide();
  await clock.pass(2000);
  expect(window.isVisible()).toBe(false);
});

test.each([
  ["closed", (window: FakeWindow) => window.close()],
  ["still there while the program quits", () => void (quitting = true)],
])("a window that is %s before its page is drawn is never shown", async (_name, act) => {
  const { window } = await openWindow();
  const shows: boolean[] = [];
  window.on("show", () => shows.push(true));
  act(window);
  await clock.pass(5000);
  expect(shows).toEqual([]);
});

/** Milliseconds from each mishap to the next load or reload, until none comes for a while. */
async function pausesAfter(window: FakeWindow, mishap: () => void): Promise<number[]> {
  const { loads, reloads } = window.contents;
  const attempts = () => loads.length + reloads.length;
  const pauses: number[] = [];
  for (;;) {
    const before = attempts();
    const start = clock.now();
    mishap();
    while (attempts() === before && clock.now() - start < 8000) await clock.pass(50);
    if (attempts() === before) return pauses;
    pauses.push(clock.now() - start);
  }
}

test.each<[string, number[], (window: FakeWindow) => void]>([
  ["stays blank", [4300, 5100, 5900], ({ contents }) => contents.finishLoading()],
  [
    "can't be loaded",
    [450, 900, 1350, 1800, 2250, 2700],
    ({ contents }) => contents.loadFailed.raise({ code: -6, address: "", mainFrame: true }),
  ],
  ["crashes", [400, 800, 1200], ({ contents }) => contents.gone.raise("crashed")],
])("a page that %s is brought back, so often and no more", async (_name, pauses, mishap) => {
  const maker = makeMaker();
  const { open, window } = await openWindow(maker);
  window.contents.evaluation = false;
  expect(await pausesAfter(window, () => mishap(window))).toEqual(pauses);
  // A page that came back in the end gets all attempts again.
  maker.pageReady(open, undefined);
  window.contents.startLoading();
  expect(await pausesAfter(window, () => mishap(window))).toEqual(pauses);
  window.close();
  expect(clock.pending).toBe(0);
});

test.each<[string, (window: FakeWindow, maker: WindowMaker, open: OpenWindow) => void]>([
  ["shows something, such as a sign-in", ({ contents }) => void (contents.evaluation = true)],
  [
    "told that it is drawn before it had loaded",
    (_window, maker, open) => maker.pageReady(open, undefined),
  ],
  [
    "was led elsewhere while it loaded",
    ({ contents }) => {
      contents.loadFailed.raise({ code: -3, address: "", mainFrame: true });
      contents.evaluation = true;
    },
  ],
  [
    "has a frame that can't be loaded",
    ({ contents }) => {
      contents.loadFailed.raise({ code: -6, address: "", mainFrame: false });
      contents.evaluation = true;
    },
  ],
  [
    "ended in order",
    ({ contents }) => {
      contents.gone.raise("clean-exit");
      contents.evaluation = true;
    },
  ],
])("a page is left alone that %s", async (_name, act) => {
  const maker = makeMaker();
  const { open, window } = await openWindow(maker);
  window.contents.evaluation = false;
  act(window, maker, open);
  window.contents.finishLoading();
  await clock.pass(10_000);
  expect([window.contents.loads.length, window.contents.reloads.length]).toEqual([1, 0]);
});

test("the first window opens where the last run's was, all others in the middle", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-windows-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const before = makeMaker({ stateStore: new WindowStateStore(folder, clock) });
  const { window } = await openWindow(before);
  window.setBounds({ x: 30, y: 60, width: 900, height: 700 });
  window.maximize();
  // Not the place of a workspace window: a minimised one, and one of an account.
  window.minimize();
  window.setBounds({ x: -900 });
  const { window: ofAccount } = await openWindow(before, { account: "ada" });
  ofAccount.setBounds({ x: 1 });
  await clock.pass(1500);

  const maker = makeMaker({ stateStore: new WindowStateStore(folder, clock) });
  const { window: first } = await openWindow(maker, { drafts: { latest: true } });
  const { window: second } = await openWindow(maker);
  // An impatient user started the program a second time.
  first.show();
  await clock.pass(1500);
  expect(first.bounds).toEqual({ x: 30, y: 60, width: 900, height: 700 });
  expect(second.bounds).toEqual({ x: 100, y: 38, width: 1240, height: 850 });
  expect([first.isMaximized(), second.isMaximized()]).toEqual([true, false]);
});

test("pages and the program learn when a window comes forward", async () => {
  const maker = makeMaker();
  const { open, window } = await openWindow(maker);
  const activated: unknown[] = [];
  maker.onActivated((window) => activated.push(window));
  window.show();
  window.focus();
  window.minimize();
  const states = window.contents.received("app:window-state");
  expect(states).toEqual([[{ active: false }], [{ active: true }], [{ active: false }]]);
  expect(activated).toEqual([open]);
});

test.each<[NodeJS.Platform, string[]]>([
  ["darwin", ["closed", "closed", "hidden"]],
  ["linux", ["closed", "closed", "closed"]],
])("on %s closing the last workspace window means what users expect", async (platform, fates) => {
  const maker = makeMaker({ platform });
  const opened = [];
  for (const request of [{}, { account: "ada" }, {}]) opened.push(await openWindow(maker, request));
  const actual = opened.map(({ window }) => {
    window.show();
    window.close();
    return window.isDestroyed() ? "closed" : window.isVisible() ? "open" : "hidden";
  });
  expect(actual).toEqual(fates);
  expect(backgrounded).toBe(platform === "darwin" ? 3 : 0);
  quitting = true;
  for (const { window } of opened) window.close();
  expect(windows.all).toEqual([]);
});

const page = (version: string) => ({ version, path: `/${version}/index.html` });

/** Installed pages whose trials the test decides. */
function makeBundles() {
  const told: string[] = [];
  let rollBack: Parameters<PageBundles["arm"]>[1] | undefined;
  const bundles: PageBundles = {
    entry: () => page("2"),
    arm(version, rolledBack) {
      rollBack = rolledBack;
      told.push(`arm ${version}`);
      return {
        loaded: () => void told.push(`loaded ${version}`),
        end: () => void told.push(`end ${version}`),
      };
    },
    ready: (version) => void told.push(`ready ${version}`),
    async crash(version) {
      told.push(`crash ${version}`);
      return page("1");
    },
  };
  return { bundles, told, rollBack: (bundle = page("0")) => rollBack?.(bundle) };
}

test("an installed page must prove itself at every load, and otherwise gives way", async () => {
  const { bundles, told, rollBack } = makeBundles();
  const maker = makeMaker({ bundles });
  const { open, window } = await openWindow(maker);
  maker.pageReady(open, "/elsewhere/index.html");
  expect(told.splice(0)).toEqual(["arm 2"]);
  maker.pageReady(open, "/2/index.html");
  expect(told.splice(0)).toEqual(["end 2", "ready 2"]);

  window.contents.gone.raise("browser-crashed");
  expect(told.splice(0)).toEqual(["arm 2"]);
  window.contents.gone.raise("crashed");
  await settled();
  expect(told.splice(0)).toEqual(["end 2", "crash 2", "arm 1"]);
  rollBack();
  expect(told.splice(0)).toEqual(["end 1", "arm 0"]);
  maker.openBundle(page("3"));
  window.close();
  expect(told).toEqual(["end 0", "arm 3", "end 3"]);
  expect(window.contents.loads.map(({ path }) => path)).toEqual(
    ["2", "2", "1", "0", "3"].map((version) => page(version).path),
  );
});

test("a window for an account takes an installed page only if there is one for it", async () => {
  const { bundles, told } = makeBundles();
  const maker = makeMaker({ bundles });
  const { window } = await openWindow(maker, { account: "ada", chatId: "botchat_1" });
  expect(told).toEqual([]);
  maker.openBundle({ version: "3", path: "/3/index.html", assistantPath: "/3/assistant.html" });
  expect(window.contents.loads).toEqual([
    { path: expect.stringMatching(/renderer-dist.assistant\.html$/), query: { chat: "botchat_1" } },
    { path: "/3/assistant.html", query: { chat: "botchat_1" } },
  ]);
});
