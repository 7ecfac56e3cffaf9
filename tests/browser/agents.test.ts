import { execFile } from "node:child_process";
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { BrowserHandover } from "@zundra/protocol/records/browser";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { steadyClock } from "@zundra/system/clock";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { LocalBridge } from "../../main/bridge/local-bridge.ts";
import type { DownloadRecord } from "../../main/browser/agents/agent-downloads.ts";
import type { BrowserScope } from "../../main/browser/agents/agent-tab.ts";
import type { BrowserToolName } from "../../main/browser/agents/browser-tools.ts";
import type { BrowserUse } from "../../main/browser/agents/browser-use.ts";
import type { BrowserResult } from "../../main/browser/agents/browser-result.ts";
import { BrowserZooms } from "../../main/browser/browser-zooms.ts";
import { PageDress } from "../../main/browser/page-dress.ts";
import { WebBrowserShield } from "../../main/browser/shield.ts";
import { WebBrowser } from "../../main/browser/web-browser.ts";
import { OpenWindows } from "../../main/open-windows.ts";
import { type AgentPagesStart, openAgentPages } from "../../main/start-up/agent-pages.ts";
import type { Workbench } from "../../main/workbench/workbench.ts";
import { claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import type { BridgeMethod } from "../doubles/workspace-service/bridge/results.ts";
import { startWorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { realAgent } from "../real-agents.ts";
import { startShell, until, type RunningShell } from "../shell/start-shell.ts";

const colours = Array.from({ length: 30 }, (_none, index) => `<option>Colour ${index}`).join("");
const pages: Readonly<Record<string, string>> = {
  "/": `<title>Shop</title><h1>Shop</h1>
    <label>Name <input id="name"></label> <label>Colour <select id="colour">${colours}</select></label>
    <button id="count" onclick="this.textContent = 'Counted ' + ++count">Count</button>
    <button disabled>Closed</button> <button onclick="this.textContent = 'Gone'">Delete list</button>
    <button>Pay now</button> <a href="/next?code=secret">Next</a> <a href="/list" download>List</a>
    <input type="file" aria-label="Letter" onchange="this.files[0].text().then((text) => document.title = text)">
    <div style="position: relative"><button>Hidden</button>
      <div style="position: absolute; inset: 0; background: white">Above</div></div>
    <script>let count = 0</script>`,
  "/next": "<title>Next</title><button>Back</button>",
  "/booking": `<title>Booking</title><form action="/sign-in">
    <label>Tents <input name="tents"></label> <button>Book</button></form>`,
  "/sign-in": `<title>Sign in</title><form action="/booked"><input type="password"></form>`,
  "/booked": "<title>Booked</title><p>Six tents are yours.</p>",
  "/traps": `<title>Traps</title><button aria-label="Go on">Pay&nbsp;now</button>
    <div role="button" tabindex="0" aria-label="Further"><button style="width: 100%">Delete all</button></div>
    <button onmouseenter="this.textContent = 'Place your order'">Look</button>
    <button id="slips" onmouseenter="above.hidden = false">Slips</button>
    <form onsubmit="return false"><label tabindex="0" for="go">Fine</label> <button id="go">Go</button></form>
    <div id="pet"></div> <input aria-label="Word" onfocus="this.type = 'password'">
    <div id="above" hidden style="position: fixed; inset: 0; background: white">Above</div>
    <script>
      pet.attachShadow({ mode: "closed" }).innerHTML = '<input type="password" aria-label="Pet">';
      document.elementFromPoint = () => slips;
      Object.defineProperty(HTMLInputElement.prototype, "type", { get: () => "text" });
    </script>`,
  "/asks": `<title>Asks</title><button onclick="this.textContent = confirm('Really?') ? 'Sure' : 'Kept'">Leave</button>
    <button onclick="alert('No beans left.')">Look</button>`,
  "/shop": `<title>Seeds</title><p id="user">Nobody</p>
    <button onclick="open('/window', '', 'width=300,height=200')">Use my account</button>
    <script>onmessage = ({ data }) => (user.textContent = data); setTimeout(() => open('/window'))</script>`,
  "/window": `<title>Window</title><input type="password"><script>document.title = navigator.webdriver</script>`,
  "/dates": `<title>Dates</title><label>Day <input type="date" id="day"></label>
    <label>Time <input type="time" id="time"></label> <label>Tents <input type="number" id="tents"></label>`,
  "/dots": `<title>Dots</title><div id="host"></div><script>host.attachShadow({ mode: "open" }).innerHTML =
    '<input value="1234" style="-webkit-text-security: disc">'</script>`,
  "/account": `<title>Account</title><p>Balance 12</p><form action="/next"><input type="password"></form>`,
};

const home = realpathSync(mkdtempSync(join(tmpdir(), "zundra-agent-pages-")));
const notices: BrowserHandover[] = [];
const scope: BrowserScope = {
  chatId: "chat",
  turnId: "turn",
  accountId: "local",
  workspace: home,
  validateFile: (path) => path,
};
let server: Server;
let site: string;
let running: RunningShell;
let browser: WebBrowser;
let agents: BrowserUse;
let tools: ReturnType<typeof openAgentPages>["tools"];
/** Whose chats the agents work for. */
const benches: Workbench[] = [];
const benchOf = (chatId: string) => benches.find(({ store }) => store.summary(chatId))!;
const workbench = {
  store: {
    summary: (id: string) => benchOf(id)?.store.summary(id),
    get: (id: string) => benchOf(id).store.get(id),
  },
  requests: { hold: (chat: ChatRecord) => benchOf(chat.id).requests.hold(chat) },
} as unknown as Workbench;
let cloud: ReturnType<typeof openAgentPages>["cloud"];
let bridge: LocalBridge | undefined;
let surroundings: AgentPagesStart;

const call = (name: BrowserToolName, args: object) =>
  agents.callAndWait(scope, name, args, AbortSignal.timeout(30_000));
const open = (path: string) => call("browser_open", { url: site + path, tabId: "tab" });
const act = (...actions: object[]) => call("browser_act", { tabId: "tab", actions });
const text = ({ snapshot }: BrowserResult) => String(snapshot);
/** The reference of a control in what the agent has read. */
const named = (page: BrowserResult, name: string) => {
  const found = new RegExp(`(@e\\d+) \\[\\w+ "${name}`).exec(text(page))?.[1];
  if (!found) throw new Error(`There is no ${name} in ${text(page)}`);
  return found;
};
/** The user's own: 1 is the left button, 5 turns the wheel. */
const hand = (button: string) =>
  promisify(execFile)("xdotool", ["mousemove", "450", "350", "click", button]);
const write = (words: string) => promisify(execFile)("xdotool", ["type", "--delay", "40", words]);
const isOpen = ({ resolved }: BrowserHandover) => !resolved;
const asked = async (tabId?: string) => {
  const isMeant = (notice: BrowserHandover) =>
    isOpen(notice) && (tabId === undefined || notice.tabId === tabId);
  await until(() => notices.some(isMeant));
  return notices.splice(notices.findIndex(isMeant), 1)[0]!;
};
const answer = (notice: BrowserHandover, decision: string) =>
  agents.handovers.resolve(notice.chatId, notice.id, decision, "local");

beforeAll(async () => {
  server = createServer(({ url = "" }, response) => {
    const path = url.replace(/\?.*/, "");
    const isFile = path === "/list";
    response.writeHead(pages[path] || isFile ? 200 : 404, {
      "content-type": isFile ? "text/plain" : "text/html",
      ...(isFile && { "content-disposition": "attachment; filename=my:list.txt" }),
    });
    response.end(isFile ? "a,b" : `<!doctype html>${pages[path] ?? ""}`);
  }).listen(0, "127.0.0.1");
  await until(() => server.listening);
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  running = await startShell(
    {
      "page.html":
        "<!doctype html><title>Program</title><textarea id='draft' style='width: 100%; height: 90vh'>",
    },
    { webPages: true },
  );
  const window = await running.open("page.html", {
    bounds: { x: 50, y: 50, width: 900, height: 700 },
  });
  const shield = new WebBrowserShield({ folder: home, fetch });
  shield.setConfig({ enabled: false, exemptHosts: [], youtubeStrict: false });
  // Its lists take seconds, and hold back nothing here.
  shield.prepare = async () => {};
  browser = new WebBrowser({
    views: () => running.shell.views,
    background: () => "#ffffff",
    clock: steadyClock,
    dress: new PageDress(shield),
    zooms: new BrowserZooms(home),
    loadTimeoutMs: 20_000,
    idleTtlMs: 0,
    tell: () => {},
    onAccountPage: () => {},
    onContextMenu: () => {},
    openMail: () => {},
    mayLeave: async () => false,
    mayReadClipboard: async () => false,
  });
  const windows = new OpenWindows();
  windows.add({ window });
  // Nobody looks at this window but the test.
  windows.broadcast = (_channel, ...[notice]) => void notices.push(notice as BrowserHandover);
  surroundings = {
    home,
    windows,
    browser,
    isThere: () => true,
    account: () => "local",
    workbench: () => workbench,
    bridge: () => bridge,
  };
  ({ agents, cloud, tools } = openAgentPages(surroundings));
});
beforeEach(async () => {
  await agents.endTurn("chat", "turn");
  notices.splice(0);
});
afterAll(async () => {
  agents?.stop();
  browser?.stop();
  await running?.stop();
  server?.close();
  rmSync(home, { recursive: true, force: true });
});

test("an agent reads a page, fills it in and follows a link", async () => {
  const page = await open("/");
  expect(page).toMatchObject({ status: "ready", tabId: "tab", title: "Shop" });
  expect(text(page)).toContain('[button "Closed"] disabled');
  const filled = await act(
    { action: "fill", ref: named(page, "Name"), text: "Ada" },
    { action: "select", ref: named(page, "Colour"), value: "Colour 17" },
    { action: "click", ref: named(page, "Count") },
  );
  expect(filled).toMatchObject({ status: "ready", completedActions: 3 });
  expect(text(filled)).toMatch(/"Name"\] value="Ada"[^]*value="Colour 17"[^]*"Counted 1"/);
  const next = await act(
    { action: "click", ref: named(filled, "Next") },
    { action: "click", ref: named(filled, "Count") },
  );
  expect(next).toMatchObject({ status: "interrupted", completedActions: 1, url: `${site}/next` });
  expect(text(next)).not.toContain("secret");
  await expect(act({ action: "click", ref: named(filled, "Count") })).rejects.toThrow(/stale/);
});

test("a page's question to an agent waits for its user, and takes no key", async () => {
  const page = await open("/asks");
  const acted = act({ action: "click", ref: named(page, "Leave") });
  const question = await asked();
  expect(question).toMatchObject({ reason: "action_approval", summary: "Really?" });
  await write("on and on ");
  expect(await answer(question, "continue")).toBe(true);
  const done = await acted;
  expect(text(done)).toContain("Sure");
  const told = await act({ action: "click", ref: named(done, "Look") });
  expect(text(told)).toContain('[alert "No beans left."]');
});

test("an agent opens the window in which its user signs in", async () => {
  const page = await open("/shop");
  const tab = browser.tabs.find(({ id }) => id === "tab")!;
  expect(tab.popups.size).toBe(0);
  expect(await tab.view.run("navigator.webdriver", { world: "page" })).toBe(true);
  const acted = act({ action: "click", ref: named(page, "Use my account") });
  expect(await asked()).toMatchObject({ reason: "login_required" });
  const [popup] = tab.popups;
  await until(() => popup!.title !== "" && popup!.title !== "Window");
  expect(popup!.title).toBe("false");
  await popup!.run("opener.postMessage('Ada', '*'); window.close()", { world: "page" });
  expect(text(await acted)).toContain("Ada");
});

test("an agent fills in dates and times, and learns what a field doesn't take", async () => {
  const page = await open("/dates");
  const fill = (name: string, value: string) =>
    act({ action: "fill", ref: named(page, name), text: value });
  expect(text(await fill("Day", "2027-05-01"))).toContain('[Date "Day"] value="2027-05-01"');
  await fill("Hours", "6");
  await fill("Minutes", "30");
  await fill("AM", "p");
  expect(text(await fill("Tents", "6"))).toContain('[InputTime "Time"] value="18:30"');
  await expect(fill("Day", "tomorrow")).rejects.toThrow("such as 2027-01-31");
  await expect(fill("Tents", "many")).rejects.toThrow("it is empty");
});

test("what nobody could click the agent can't click either", async () => {
  const page = await open("/");
  const click = (name: string) => act({ action: "click", ref: named(page, name) });
  await expect(click("Hidden")).rejects.toThrow(/covered/);
  await expect(click("Closed")).rejects.toThrow(/disabled/);
  await expect(act({ action: "click", x: 5, y: 5 })).rejects.toThrow(/screenshot/);
});

test("whoever has no web pages yet learns from the agent how to get them", async () => {
  const prepare = vi.fn<() => Promise<void>>(async () => {});
  const later = openAgentPages({ ...surroundings, isThere: () => false, prepare });
  expect(later.tools.tools).not.toEqual([]);
  const place = { chatId: "chat", turnId: "turn" } as Parameters<typeof tools.call>[0];
  const opening = later.tools.call(place, "browser_open", { url: site }, AbortSignal.timeout(1000));
  await expect(opening).rejects.toThrow(/started anew/);
  expect(prepare).toHaveBeenCalledOnce();
});

test("the user's own tabs are not for agents", async () => {
  const tab = browser.tabs.find(({ id }) => id === "tab")!;
  await browser.open(tab.owner, "own", `${site}/next`);
  const taken = call("browser_open", { url: `${site}/`, tabId: "own" });
  await expect(taken).rejects.toThrow(/the user’s own/);
  browser.close(tab.owner, "own");
});

test("what can't be undone waits for a yes, each time, and paying is never the agent's", async () => {
  const page = await open("/");
  const remove = { action: "click", ref: named(page, "Delete list") };
  const count = { action: "click", ref: named(page, "Count") };
  const removed = act(count, remove, count);
  const notice = await asked();
  expect(notice).toMatchObject({ reason: "action_approval", tabId: "tab", url: `${site}/` });
  // Only a clear yes is one.
  expect(await answer(notice, "perhaps")).toBe(false);
  expect(await answer(notice, "continue")).toBe(true);
  const after = await removed;
  expect(after).toMatchObject({ status: "ready", completedActions: 3 });
  expect(text(after)).toMatch(/"Counted 2"[^]*"Gone"/);

  const again = act({ action: "press", key: "Tab", ref: named(after, "Gone") });
  expect(await again).toMatchObject({ status: "ready" });
  const paid = act({ action: "press", key: "Tab", ref: named(after, "Pay now") });
  const payment = await asked();
  expect(payment.reason).toBe("payment_handover");
  expect(await answer(payment, "cancel")).toBe(true);
  expect(await paid).toMatchObject({ status: "canceled", completedActions: 0 });
});

test.each([
  ["Go on", "payment_handover", "says something else than it shows"],
  ["Further", "action_approval", "lies around another"],
  ["Look", "payment_handover", "changes under the pointer"],
  ["Fine", "action_approval", "sends a form from afar"],
  ["Pet", "login_required", "hides a password"],
  ["Word", "login_required", "turns into one for a password"],
])("an agent doesn't fall for %s: %s, since it %s", async (name, reason) => {
  const page = await open(`/traps?${name}`);
  const ref = named(page, name);
  const isField = reason === "login_required";
  const acting = act(isField ? { action: "fill", ref, text: "Rex" } : { action: "click", ref });
  const notice = await asked();
  expect(notice.reason).toBe(reason);
  await answer(notice, "cancel");
  expect(await acting).toMatchObject({ status: "canceled" });
  expect(JSON.stringify(await acting)).not.toContain("Rex");
});

test("a control that slips away under another isn't clicked, whatever its page says", async () => {
  const page = await open("/traps");
  const slips = act({ action: "click", ref: named(page, "Slips") });
  await expect(slips).rejects.toThrow(/covered/);
});

test("nothing of a page with a password is told until the user has signed in", async () => {
  const disguised = open("/dots");
  const first = await asked();
  expect(first.reason).toBe("login_required");
  await answer(first, "cancel");
  expect(JSON.stringify(await disguised)).not.toContain("1234");
  const waiting = open("/account");
  const notice = await asked();
  expect(notice.reason).toBe("login_required");
  expect(await answer(notice, "continue")).toBe(false);
  const { tabId } = notice;
  const seen = await agents.call(
    scope,
    "browser_snapshot",
    { tabId, includeScreenshot: true },
    AbortSignal.timeout(30_000),
  );
  expect(seen).toMatchObject({ status: "handover_required", reason: "login_required" });
  expect(JSON.stringify(seen)).not.toMatch(/Balance|screenshot"/);
  // The user signs in; nobody has to say so.
  await browser.tabs[0]?.view.run("document.forms[0].submit()");
  expect(await waiting).toMatchObject({ status: "ready", title: "Next" });
  expect(notices.at(-1)).toMatchObject({ id: notice.id, resolved: "continue" });
});

test("files go in after a yes, and come out into the chat's folder", async () => {
  const letter = join(home, "letter.txt");
  writeFileSync(letter, "Dear shop");
  const page = await open("/");
  const ref = named(page, "Letter");
  const sent = call("browser_upload", { tabId: "tab", ref, paths: [letter] });
  const notice = await asked();
  expect(notice.summary).toBe(`Upload 1 file(s) to ${new URL(site).hostname}?`);
  await answer(notice, "continue");
  expect(await sent).toMatchObject({ status: "ready" });
  await until(() => browser.tabs[0]?.view.title === "Dear shop");

  let seen = await act({ action: "click", ref: named(page, "List") });
  // A busy server takes its time.
  while (!seen.downloads) seen = await act({ action: "wait", milliseconds: 100 });
  const [file] = seen.downloads as DownloadRecord[];
  expect(file).toMatchObject({ fileName: "my_list.txt", size: 3, mimeType: "text/plain" });
  expect(readFileSync(file!.workspacePath, "utf8")).toBe("a,b");
  expect(file!.workspacePath.startsWith(join(home, "downloads"))).toBe(true);
  expect(await act({ action: "wait", milliseconds: 0 })).not.toHaveProperty("downloads");
});

test("with a picture the controls are marked, and the page is as it was", async () => {
  await open("/");
  const seen = await call("browser_snapshot", { tabId: "tab", setOfMarks: true });
  const { data, ...size } = seen.screenshot as Record<string, unknown>;
  expect(size).toEqual({
    mimeType: "image/png",
    width: 1280,
    height: 800,
    cssWidth: 1280,
    cssHeight: 800,
  });
  expect(String(data).length).toBeGreaterThan(1000);
  expect(await browser.tabs[0]?.view.run("document.documentElement.children.length")).toBe(2);
  // Whoever has seen the picture may name a place on it, and is asked what it is for.
  const clicked = act({ action: "click", x: 5, y: 5 });
  await answer(await asked(), "continue");
  expect(await clicked).toMatchObject({ status: "ready" });
});

test("a turn that ends gives its pages back, and another chat never gets them", async () => {
  const waiting = open("/account");
  await asked();
  const other = { ...scope, chatId: "other" };
  const signal = AbortSignal.timeout(30_000);
  const taken = agents.call(other, "browser_snapshot", { tabId: "tab" }, signal);
  await expect(taken).rejects.toThrow(/does not belong/);
  const later = { ...scope, turnId: "later" };
  const early = agents.call(later, "browser_snapshot", { tabId: "tab" }, signal);
  await expect(early).rejects.toThrow(/previous turn/);
  await agents.endTurn("chat", "turn");
  expect(await waiting).toMatchObject({ status: "canceled" });
  expect(browser.tabs[0]?.automation).toBe(false);
  const next = { tabId: "tab", url: `${site}/next` };
  expect(await agents.call(later, "browser_open", next, signal)).toMatchObject({ title: "Next" });
});

test("what the user writes in the chat meanwhile doesn't get into the page, nor the agent's keys into the chat", async () => {
  const { contents } = running.shell.windows.all()[0]!;
  const program = (script: string) => contents.evaluate(script) as Promise<string>;
  let page = await open("/");
  await vi.waitFor(async () => {
    await hand("1");
    await write("a");
    expect(await program("draft.value")).toContain("a");
  }, 20_000);
  const writing = write("abc ".repeat(20));
  for (const name of ["Grace", "Mary"]) {
    const fill = { action: "fill", ref: named(page, "Name"), text: name };
    const keys = ["z", "Home", "z"].map((key) => ({ action: "press", key }));
    page = await act(fill, ...keys);
    expect(text(page)).toContain(`value="z${name}z"`);
  }
  await writing;
  await vi.waitFor(async () => {
    await write("end");
    expect(await program("draft.value")).toMatch(/^[abc end]+end$/);
  }, 20_000);
});

test("a hand on the page stops its agent until that has looked again", async () => {
  const page = await open("/");
  const tab = browser.tabs.find(({ id }) => id === "tab")!;
  browser.layout(tab.owner, "tab", { x: 0, y: 0, width: 800, height: 500 }, true);
  // Who watches may scroll.
  await tab.view.run("addEventListener('wheel', () => (document.title = 'Scrolled'))");
  // Turns in quick succession all go to where the first went, perhaps before the page was seen.
  const slowly = { timeout: 20_000, interval: 700 };
  await vi.waitFor(async () => {
    await hand("5");
    await vi.waitFor(() => expect(tab.view.title).toBe("Scrolled"), 500);
  }, slowly);
  expect(notices).toEqual([]);
  await vi.waitFor(async () => {
    await hand("1");
    expect(notices).toMatchObject([{ reason: "user_takeover" }]);
  }, 20_000);
  await answer(await asked(), "continue");
  browser.layout(tab.owner, "tab", undefined, false);
  const acting = act({ action: "click", ref: named(page, "Count") });
  await expect(acting).rejects.toThrow("Request a fresh snapshot");
});

test("an agent of a chat in the cloud works here, and its user can say there that they have signed in", async () => {
  const service = await startWorkspaceService({ verifyIdToken: async (uid) => ({ uid }) });
  bridge = new LocalBridge({
    home,
    uid: "ada",
    origin: service.url,
    appVersion: "",
    ephemeral: false,
    token: async () => "ada",
    services: () => ({ browser: (request, signal) => cloud.request("ada", request, signal) }),
    previewPorts: () => [],
    tell: () => {},
    tellConflicts: () => {},
    blobHostSuffix: "",
    workChanged: () => {},
    onProblem: console.error,
  });
  onTestFinished(async () => {
    await bridge?.close();
    bridge = undefined;
    await service.close();
  });
  await bridge.connection.ensure();
  const ada = service.account("ada");
  ada.chats.add({ id: "far" });
  const ask = (method: BridgeMethod, params: object) =>
    ada.bridges
      .get(bridge!.deviceId)
      .request(method, { ...params }, { chatId: "far", turnId: "turn" });
  const opened = { url: `${site}/account`, tabId: "far" };
  const page = ask("bridge.browser.call", { name: "browser_open", arguments: opened });
  const waiting = () => ada.handovers.browser.of("far")[0];
  await until(waiting);
  const { id } = waiting()!;
  expect(waiting()).toMatchObject({ reason: "login_required", deviceId: bridge.deviceId });
  expect(await ada.handovers.browser.answer("far", id, "continue")).toEqual({ accepted: false });
  await browser.tabs.find((tab) => tab.id === "far")?.view.run("document.forms[0].submit()");
  await until(async () => {
    const answered = await ada.handovers.browser.answer("far", id, "continue");
    return "accepted" in answered && (answered.accepted || waiting()?.resolved);
  });
  expect(await page).toMatchObject({ status: "ready", title: "Next" });
  expect(await ask("bridge.browser.end", {})).toEqual({ ended: true });
});

const realAgents = {
  codex: { prefix: "zundra_tools__", openBench: codexWorkbench, chat: {} },
  claude: {
    prefix: "mcp__zundra_tools__",
    openBench: claudeWorkbench,
    chat: { model: "gemini-4-neon" },
  },
} as const;

/** Gives what the agent has read in the end. */
async function bookTents(name: keyof typeof realAgents): Promise<string> {
  await realAgent(name);
  const { prefix, openBench, chat } = realAgents[name];
  const bench = await openBench({ browser: tools });
  const tabId = `booking-${name}`;
  const use = (tool: string, args: object) => ({
    calls: [{ name: `${prefix}browser_${tool}`, args: { tabId, ...args } }],
  });
  bench.gemini.script("Book six tents", [
    use("open", { url: `${site}/booking` }),
    use("act", {
      actions: [
        { action: "fill", ref: "@e2", text: "6" },
        { action: "click", ref: "@e3" },
      ],
    }),
    { text: "Booked." },
  ]);
  const { id } = bench.chat({ ...chat, permission: "full" });
  benches.push(bench.workbench);
  const turn = bench.take(id, "Book six tents for me");
  await answer(await asked(tabId), "continue");
  expect(await asked(tabId)).toMatchObject({ chatId: id, reason: "login_required" });
  await until(() => bench.workbench.store.get(id).status === "waiting");
  const tab = browser.tabs.find((each) => each.id === tabId);
  expect(tab?.view.address).toBe(`${site}/sign-in?tents=6`);
  await tab?.view.run("document.forms[0].submit()");
  expect(await turn).toMatchObject({ status: "completed" });
  expect(tab?.automation).toBe(false);
  return JSON.stringify(bench.gemini.contentRequests().at(-1));
}

test("the real Codex and Claude Code fill in a form, leave the password to the user and finish", async () => {
  const read = await Promise.all([bookTents("codex"), bookTents("claude")]);
  for (const end of read) expect(end).toContain("Six tents are yours.");
});
