import { afterEach, expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";

afterEach(() => vi.unstubAllGlobals());

const url = "https://tides.example/";
const link: CanvasItem = { id: `web:chat:${url}`, kind: "web", title: "Tides", url };

async function openBrowser() {
  const { main, store, program } = await openPageStore();
  const told: unknown[][] = [];
  const tell =
    (name: string) =>
    (...args: unknown[]) =>
      void told.push([name, ...args]);
  main.answer({ "browser:command": tell("command"), "browser:close": tell("close") });
  const shown = () => store.getSnapshot().canvasItem;
  const hear = (id: string, changes: object) =>
    store.browser.tabChanged({
      id,
      url,
      title: "",
      automation: false,
      loading: false,
      hasDocument: true,
      canGoBack: false,
      canGoForward: false,
      audible: false,
      muted: false,
      zoomFactor: 1,
      ...changes,
    });
  return { store, program, told, shown, hear };
}

test("a tab goes on where its page is, and asking for it once more begins anew", async () => {
  const { store, shown, hear } = await openBrowser();
  store.canvas.openCanvas(link);
  const id = shown()?.browserTabId ?? "";
  const now = { url: `${url}moon`, title: "Moon", favicon: `${url}icon.png` };
  hear(id, now);
  hear(id, { url: `${url}lost`, hasDocument: false, error: "Gone" });
  expect(shown()).toMatchObject({ title: "Moon", navigatedUrl: now.url });

  store.canvas.closeCanvas();
  store.canvas.openCanvas(link);
  expect(shown()).toMatchObject({ browserTabId: id, navigatedUrl: now.url });
  expect(shown()).not.toHaveProperty("refreshToken");
  store.canvas.openCanvas(link);
  store.canvas.openCanvas(link);
  expect(shown()?.refreshToken).toBe("2");
});

test("one address can have several tabs, and only a closed one loses its page", async () => {
  const { store, told, shown } = await openBrowser();
  store.canvas.openCanvas(link);
  const first = shown();
  const behind = store.browser.openBrowserTab(url, { background: true });
  expect([shown(), store.getSnapshot().canvasTabs.length]).toEqual([first, 2]);
  store.canvas.closeCanvas();
  store.browser.shortcutPressed({ id: behind?.id ?? "", action: "close-tab" });
  await settled();
  expect(told.filter(([name]) => name === "close")).toEqual([["close", behind?.id]]);
});

test("pages beside a chat that one leaves are silent", async () => {
  const { store, program, told, shown, hear } = await openBrowser();
  store.canvas.openCanvas(link);
  const id = shown()?.browserTabId ?? "";
  hear(id, { audible: true });
  const chat = program.chats.add({ title: "Tides" });
  await store.chatList.refreshList();
  await store.chats.selectChat(chat.id);
  await settled();
  expect(told).toEqual([["command", id, "pause-media"]]);
});
