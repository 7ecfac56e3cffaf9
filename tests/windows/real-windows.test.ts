import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { WindowContents } from "@zundra/shell/windows/contents";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { OpenWindows } from "../../main/open-windows.ts";
import { WindowMaker } from "../../main/windows/create-window.ts";
import { WindowStateStore } from "../../main/windows/window-state.ts";
import { ManualClock } from "../doubles/manual-clock.ts";
import { type RunningShell, startShell } from "../shell/start-shell.ts";

// Stays blank as often as `localStorage.blank` says.
const page = `<div id="root"></div><script>
  const blank = Number(localStorage.blank ?? 0);
  localStorage.blank = Math.max(0, blank - 1);
  if (blank === 0) root.append("drawn"), bridge.post("app:ready", []);
</script>`;

let home: string;
let clock: ManualClock;
let running: RunningShell;
let store: WindowStateStore;
let maker: WindowMaker;
/** How often a page was drawn. */
let drawn: number;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "zundra-windows-"));
  await start();
});
afterEach(async () => {
  await running.stop();
  rmSync(home, { recursive: true });
});

async function start(): Promise<void> {
  running = await startShell({ "index.html": page });
  const { shell, folder } = running;
  const windows = new OpenWindows();
  clock = new ManualClock();
  store = new WindowStateStore(home, clock);
  drawn = 0;
  maker = new WindowMaker({
    shell,
    windows,
    clock,
    isQuitting: () => false,
    stateStore: store,
    boundsWithoutCanvas: ({ window }) => window.getNormalBounds(),
    rendererUrl: undefined,
    restoreWhenBackgrounded: () => {},
    bundles: {
      entry: () => ({ path: join(folder, "index.html") }),
      arm: () => ({ loaded: () => {}, end: () => {} }),
      ready: () => {},
      crash: () => expect.unreachable(),
    },
  });
  shell.calls.on("app:ready", ({ contents, file }) => {
    const window = windows.get(contents.id);
    if (window) maker.pageReady(window, file);
    drawn += 1;
  });
}

async function restart(): Promise<void> {
  store.flush();
  await running.stop();
  await start();
}

async function openFirst() {
  const { window } = await maker.createWindow({ drafts: { latest: true } });
  await soon(() => expect(window.isVisible()).toBe(true));
  return window;
}

/** Waits until it is so, while time passes for the program. */
const soon = (check: () => void) =>
  vi.waitFor(
    async () => {
      await clock.pass(100);
      check();
    },
    { timeout: 10_000, interval: 20 },
  );

test("a window opens where it was, and as large", async () => {
  const bounds = { x: 200, y: 150, width: 900, height: 700 };
  const first = await openFirst();
  first.setBounds(bounds);
  first.close();
  await soon(() => expect(store.get()?.bounds).toEqual(bounds));

  await restart();
  const second = await openFirst();
  expect(second.getBounds()).toEqual(bounds);
  second.maximize();
  await soon(() => expect(store.get()).toEqual({ bounds, maximized: true, fullscreen: false }));

  await restart();
  const third = await openFirst();
  await soon(() => expect(third.isMaximized()).toBe(true));
  third.unmaximize();
  await soon(() => expect(third.getBounds()).toEqual(bounds));
});

test("a page that crashes and then stays blank comes back", async () => {
  const { contents } = await openFirst();
  await soon(() => expect(drawn).toBe(1));
  await contents.evaluate("localStorage.blank = 2");
  if (contents instanceof WindowContents) contents.page?.session.tell("Page.crash");
  await soon(() => expect(drawn).toBe(2));
});
