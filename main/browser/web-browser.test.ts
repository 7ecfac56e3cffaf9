import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrowserTabState } from "@zundra/protocol/records/browser";
import type { PageQuestion } from "@zundra/shell/views";
import { afterEach, beforeEach, expect, test } from "vitest";
import { FakeWindow } from "../../tests/doubles/desktop-shell.ts";
import { ManualClock, settled } from "../../tests/doubles/manual-clock.ts";
import { fakeViews, type FakeViews, type FakeWebView } from "../../tests/doubles/views.ts";
import { type OpenWindow, OpenWindows } from "../open-windows.ts";
import { BrowserZooms } from "./browser-zooms.ts";
import { PageDress } from "./page-dress.ts";
import { WebBrowserShield } from "./shield.ts";
import { WebBrowser } from "./web-browser.ts";

const shop = "https://shop.example/";
const news = "https://news.example/";
const place = { x: 100, y: 50, width: 800, height: 600 };

let folder: string;
let web: FakeViews;
let clock: ManualClock;
let owner: OpenWindow;
let page: FakeWindow;
let browser: WebBrowser;
let mails: string[];
let mayLeave: boolean;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-browser-"));
  web = fakeViews();
  clock = new ManualClock();
  mails = [];
  mayLeave = false;
  const windows = new OpenWindows();
  page = new FakeWindow();
  owner = windows.add({ window: page });
  const shield = new WebBrowserShield({
    folder,
    fetch: () => Promise.reject(new Error("There is no network.")),
  });
  browser = new WebBrowser({
    views: () => web.views,
    background: () => "#ffffff",
    clock,
    dress: new PageDress(shield),
    zooms: new BrowserZooms(folder, clock),
    loadTimeoutMs: 20_000,
    idleTtlMs: 300_000,
    tell: (window, channel, ...payload) => windows.send([window], channel, ...payload),
    onAccountPage: () => {},
    onContextMenu: () => {},
    openMail: (address) => mails.push(address),
    mayReadClipboard: async () => true,
    mayLeave: async () => mayLeave,
  });
});
afterEach(() => {
  browser.stop();
  rmSync(folder, { recursive: true });
});

/** The newest state that the window's page heard of a tab. */
const stateOf = (id: string) =>
  page.contents
    .received("browser:state")
    .map(([state]) => state as BrowserTabState)
    .findLast((state) => state.id === id);

async function show(id: string, address = shop): Promise<FakeWebView> {
  await browser.open(owner, id, address);
  browser.layout(owner, id, place, true);
  await settled();
  return web.opened.at(-1) as FakeWebView;
}

const ids = () => browser.tabs.map(({ id }) => id);

test.each([
  ["ftp://files.example/", "a", "Use an HTTP or HTTPS web address."],
  ["https://ada@shop.example/", "a", "Use an HTTP or HTTPS web address."],
  [`https://shop.example/${"a".repeat(16_000)}`, "a", "Invalid web address."],
  [shop, "a".repeat(201), "Invalid browser identity."],
])("%.30s in a tab %.5s is refused before there is a view", async (address, id, message) => {
  await expect(browser.open(owner, id, address)).rejects.toThrow(message);
  expect(web.opened).toEqual([]);
});

test("a page is shown where its window wants it, also when that is known before there is a view", async () => {
  web.sites.set(shop, { title: "Shop" });
  const opening = browser.open(owner, "a", shop);
  browser.layout(owner, "a", place, true, [{ x: 0, y: 0, width: 10, height: 10 }]);
  await opening;
  await clock.pass(100);
  expect(stateOf("a")).toMatchObject({ url: shop, title: "Shop", loading: false });
  expect(web.opened[0]?.placed).toEqual({
    bounds: place,
    state: "shown",
    covered: [{ x: 0, y: 0, width: 10, height: 10 }],
  });
  await show("b");
  expect(web.opened[0]?.placed?.state).toBe("asleep");
});

test("what was opened stays where its user went, unless it is opened for something else", async () => {
  const view = await show("a");
  await view.load(news);
  await browser.open(owner, "a", shop);
  expect(view.address).toBe(news);
  await browser.open(owner, "a", "https://other.example/");
  expect(view.address).toBe("https://other.example/");
});

test.each([
  ["silent", "The page did not respond in time."],
  ["fails", "Could not load this page."],
  ["slow", undefined],
] as const)("a page that is %s", async (answers, error) => {
  web.sites.set(news, { answers });
  const view = await show("a", news);
  await clock.pass(20_000);
  expect(stateOf("a")).toMatchObject({ url: news, loading: false, hasDocument: !error });
  expect(stateOf("a")?.error).toBe(error);
  expect(view.placed?.state).toBe(error ? "asleep" : "shown");
  web.sites.clear();
  await browser.command(owner, "a", "reload");
  expect(stateOf("a")).toMatchObject({ url: news, loading: false });
  expect(stateOf("a")?.error).toBeUndefined();
});

test("a link to a file leaves its page as it was", async () => {
  const view = await show("a");
  web.sites.set(news, { answers: "downloads" });
  view.follow(news);
  await clock.pass(20_000);
  expect(stateOf("a")).toMatchObject({ url: shop, loading: false });
  expect(stateOf("a")?.error).toBeUndefined();
});

test("the oldest hidden tab makes room for a ninth, but none with something written in it", async () => {
  const first = await show("1");
  first.press("a");
  for (const id of ["2", "3", "4", "5", "6", "7", "8", "9"]) await show(id);
  expect(ids()).toContain("1");
  await show("10");
  expect(ids()).toEqual(["1", "3", "4", "5", "6", "7", "8", "9", "10"]);
});

test("agents' tabs are never closed for others", async () => {
  for (let id = 1; id <= 8; id += 1) await browser.open(owner, `${id}`, shop, true);
  await expect(browser.open(owner, "9", shop)).rejects.toThrow("The built-in browser is busy.");
  expect(ids()).toHaveLength(8);
});

test("a hidden tab ends after a while, and one that was written in sleeps", async () => {
  (await show("written")).press("a");
  await show("read");
  await show("shown");
  await clock.pass(300_000);
  expect(ids()).toEqual(["written", "shown"]);
  page.contents.startLoading();
  expect(ids()).toEqual(["written"]);
});

test("closing takes all tabs of a chat, also one that is on its way", async () => {
  await show("web:chat:1:a");
  await show("web:chat:10:a");
  const opening = browser.open(owner, "web:chat:1:b", shop);
  browser.close(owner, "web:chat:1:*");
  await expect(opening).rejects.toThrow("The browser tab was closed.");
  expect(ids()).toEqual(["web:chat:10:a"]);
  expect(web.opened.map(({ destroyed }) => destroyed)).toEqual([true, false, true]);
});

test("a page gets windows only from its user's hand", async () => {
  const view = await show("a");
  const login = "https://shop.example/login";
  expect(view.wantWindow(login, { clicked: false })).toBeUndefined();
  expect(view.wantWindow("mailto:ada@shop.example")).toBeUndefined();
  expect(page.contents.received("browser:open-tab")).toEqual([]);
  const popups = [login, login, login].map((address) => view.wantWindow(address));
  expect(popups.map(Boolean)).toEqual([true, true, false]);
  view.wantWindow(news, { background: true });
  expect(page.contents.received("browser:open-tab")).toEqual([
    [{ sourceId: "a", url: login, background: false }],
    [{ sourceId: "a", url: news, background: true }],
  ]);
  browser.close(owner, "a");
  expect(popups[0]?.destroyed).toBe(true);
});

test("a page writes mails and saves files only for its user's hand, but for one file", async () => {
  const view = await show("a");
  const mail = "mailto:ada@shop.example?subject=A%20b&attach=/etc/passwd";
  view.emit("outside", { address: mail, clicked: false });
  view.emit("outside", { address: "vscode:open", clicked: true });
  expect(mails).toEqual([]);
  view.emit("outside", { address: mail, clicked: true });
  expect(mails).toEqual(["mailto:ada@shop.example?subject=A%20b"]);

  const save = () => web.session.save(view, news);
  expect([save(), save()]).toEqual([undefined, false]);
  view.emit("user-input", { type: "mouse" });
  expect(Array.from({ length: 11 }, save).indexOf(false)).toBe(10);
  web.session.saved(view, "/home/ada/Downloads/seeds (1).sh");
  expect(page.contents.received("browser:downloaded")).toEqual([[{ name: "seeds (1).sh" }]]);
});

test("keys of the browser don't reach the page, but Escape does while nothing is searched", async () => {
  const view = await show("a");
  const ctrl = { ctrl: true };
  expect(view.press("f", ctrl)).toBe(false);
  expect(view.press("p", ctrl)).toBe(true);
  // The program would load itself again with them.
  expect([view.press("R", { ctrl: true, shift: true }), view.press("F5")]).toEqual([false, false]);
  expect(view.done).toEqual(["reload bypassing the cache", "reload"]);
  expect(view.press("Escape")).toBe(true);
  expect(page.contents.received("browser:shortcut")).toEqual([[{ id: "a", action: "find" }]]);
  expect(page.contents.received("app:preview-escape")).toEqual([["a"]]);
  await browser.command(owner, "a", "find", "shoes");
  view.emit("found", { active: 1, matches: 3 });
  expect(stateOf("a")?.find).toMatchObject({ query: "shoes", activeMatchOrdinal: 1, matches: 3 });
  expect(view.press("Escape")).toBe(false);
  expect(view.searched).toBeUndefined();
  expect(stateOf("a")?.find).toBeUndefined();
});

test("a page that is closed while its site is forgotten comes back where its user saw it", async () => {
  const view = await show("a", news);
  const openAnew = browser.closePage(view);
  expect(ids()).toEqual([]);
  openAnew();
  await settled();
  const placed = { bounds: place, state: "shown" };
  expect(web.opened.at(-1)).toMatchObject({ address: news, destroyed: false, placed });
});

test("a page leads itself to pages of the web only", async () => {
  const view = await show("a");
  expect(view.follow("file:///etc/passwd")).toBe(false);
  expect(view.follow(news)).toBe(true);
  expect(stateOf("a")?.url).toBe(news);
});

test("zoom belongs to the host, and fits a page that is too wide", async () => {
  const view = await show("a");
  view.answer = () => [800, 1300];
  await browser.command(owner, "a", "zoom-in");
  expect(view.zoom).toBe(1.1);
  await browser.command(owner, "a", "zoom-reset");
  await clock.pass(200);
  expect(stateOf("a")).toMatchObject({ zoomFactor: 1, hasHorizontalOverflow: true });
  await browser.command(owner, "a", "fit-width");
  expect(view.zoom).toBe(0.6);
  expect((await show("b")).zoom).toBe(0.6);
  expect((await show("c", news)).zoom).toBe(1);
});

test("only the page in front of the user may do something, and no more than a click would", async () => {
  const view = await show("a");
  const mayDo = (permission: string, origin = "https://shop.example") =>
    web.session.mayDo(view, permission, origin);
  page.focus();
  expect(await mayDo("clipboardReadWrite")).toBe(false);
  view.answer = (script) => script === "document.hasFocus()";
  expect(await mayDo("clipboardReadWrite")).toBe(true);
  expect(await mayDo("clipboardReadWrite", "https://other.example")).toBe(false);
  expect(await mayDo("media")).toBe(false);
  browser.layout(owner, "a", undefined, false);
  expect(await mayDo("clipboardReadWrite")).toBe(false);
});

test("the shield holds advertising back and counts it, while it is on", async () => {
  const view = await show("a");
  const advert = { url: "https://doubleclick.net/a.js", page: view };
  for (let count = 0; count < 10; count += 1) expect(web.session.request(advert)).toBe("cancel");
  expect(web.session.request({ ...advert, kind: "mainFrame" })).toBe("go");
  expect(stateOf("a")?.shield?.blockedCount).toBe(3);
  await clock.pass(80);
  expect(stateOf("a")?.shield?.blockedCount).toBe(10);
  const config = { enabled: true, youtubeStrict: true, exemptHosts: ["shop.example"] };
  browser.setShieldConfig(config);
  expect(web.session.request(advert)).toBe("go");
  browser.setShieldConfig({ ...config, enabled: false });
  expect(web.session.request(advert)).toBeUndefined();
});

test("what an agent made stays in its tab, asks under its file's name, and leads on only from its user's hand", async () => {
  const made = { name: "garden.html", html: "<h1>Garden</h1>", hasNetwork: false };
  await browser.openMade(owner, "made", made);
  browser.layout(owner, "made", place, true);
  const [view] = web.opened as [FakeWebView];
  expect(web.session.documents.get(view.address)?.html).toBe(made.html);
  expect(view.follow(news)).toBe(false);
  expect(web.session.save(view, news)).toBe(false);

  const askers: unknown[] = [];
  const question = { show: (asker?: string) => askers.push(asker) } as unknown as PageQuestion;
  view.emit("dialog", question);
  browser.layout(owner, "made", undefined, false);
  view.emit("dialog", question);
  expect(askers).toEqual(["garden.html"]);
  browser.layout(owner, "made", place, true);

  expect(await web.session.mayDo(view, "fullscreen", view.address)).toBe(false);
  expect(page.contents.received("browser:shortcut")).toEqual([[{ id: "made", action: "expand" }]]);

  const file = `${view.address}?${String(new URLSearchParams({ link: "../beds.html#roses" }))}`;
  view.wantWindow(file, { clicked: false });
  view.wantWindow(news, { clicked: false });
  view.wantWindow(file);
  view.wantWindow(news);
  await settled();
  mayLeave = true;
  view.wantWindow(shop);
  await settled();
  expect(page.contents.received("browser:file-link")).toEqual([
    [{ id: "made", href: "../beds.html#roses" }],
  ]);
  expect(page.contents.received("browser:open-tab")).toEqual([
    [{ sourceId: "made", url: shop, background: false }],
  ]);
});

test("an agent's page gets no key that was meant for the page before it", async () => {
  const view = await show("a");
  view.focused = true;
  await browser.openMade(owner, "made", { name: "a.html", html: "", hasNetwork: true });
  browser.layout(owner, "made", place, true);
  await settled();
  expect(web.opened[1]?.placed?.state).toBe("shown");
  expect(web.opened[1]?.done).not.toContain("focus");
});
