import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import type { PageQuestion, WebPage, WebView } from "@zundra/shell/views";
import { shownWindowOf } from "@zundra/shell/windows/shown";
import { startShell, until, type RunningShell } from "./start-shell.ts";

const shop = `<!doctype html><title>Shop</title><h1>Shop</h1><p id="user"></p>
  <input id="name"> <select><option>Red<option>Green</select>
  <button id="sign-in" onclick="window.open('/sign-in', '', 'width=400,height=300')">Sign in</button>
  <button id="buy" onclick="this.textContent = confirm('Buy?') ? 'Bought' : 'Kept'">Buy</button>
  <a id="list" href="/list" download>List</a> <a id="next" href="/next">Next</a>
  <input id="file" type="file">
  <script>
    const show = (name) => (document.querySelector("#user").textContent = name);
    fetch("/user").then((response) => response.text()).then(show);
    onmessage = ({ data }) => show(data);
  </script>`;

const signIn = `<!doctype html><title>Sign in</title><input id="user" autofocus>
  <button onclick="document.cookie = 'user=' + user.value + ';max-age=9999'; opener.postMessage(user.value, '*');
    window.close()">Go</button><script>const user = document.querySelector("#user")</script>`;

/** It refuses to be shown in frames, as most sites do. */
function answer(address: string): { body: string; headers?: Record<string, string> } {
  if (address === "/sign-in") return { body: signIn };
  if (address === "/next") return { body: "<!doctype html><title>Next</title>" };
  if (address === "/public") {
    const policy = "treat-as-public-address";
    return {
      body: "<!doctype html><title>Public</title>",
      headers: { "content-security-policy": policy },
    };
  }
  if (address === "/list") {
    const name = "attachment; filename=list.csv";
    return { body: "a,b", headers: { "content-disposition": name } };
  }
  return { body: shop };
}

const home = mkdtempSync(join(tmpdir(), "zundra-views-"));
const bounds = { x: 100, y: 60, width: 1000, height: 700 };
const place = { x: 200, y: 100, width: 780, height: 580 };

let server: Server;
let site: string;
let finishSlow: () => void;
let running: RunningShell;
let window: ShellWindow;
let view: WebView;

/** Uses mouse and keyboard from outside the browser. */
const xdotool = (...args: string[]) => execFileSync("xdotool", args);

/** Moves the mouse there until the page feels it, or until it lies under something else. */
async function point(selector: string, isFelt = true): Promise<void> {
  const [x, y] = (await view.run(`(({ x, y, width, height }) => [x + width / 2, y + height / 2])(
    document.querySelector("${selector}").getBoundingClientRect())`)) as [number, number];
  const top = `${Math.round(bounds.y + place.y + y)}`;
  let left = Math.round(bounds.x + place.x + x);
  await until(() => {
    xdotool("mousemove", `${(left ^= 1)}`, top);
    return view.run(`document.querySelector("${selector}").matches(":hover") === ${isFelt}`);
  });
}

/** A browser drops clicks on a page that it hasn't drawn yet. */
async function click(selector: string): Promise<void> {
  await until(() => view.run("performance.getEntriesByType('paint').length > 0"));
  await point(selector);
  xdotool("click", "1");
}

const textOf = (selector: string) => view.run(`document.querySelector("${selector}").textContent`);

beforeAll(async () => {
  server = createServer(({ url = "", headers }, response) => {
    if (url === "/slow") {
      response.writeHead(200, { "content-type": "text/html" }).write("<!doctype html>");
      finishSlow = () => response.end("<title>Slow</title><p>There it is.");
      return;
    }
    const { body, headers: own } = answer(url);
    response.writeHead(url === "/editor" ? 302 : 200, {
      ...(url === "/editor" && { location: "editor:open" }),
      "content-type": "text/html",
      "x-frame-options": "DENY",
      "content-security-policy": "frame-ancestors 'none'",
      ...own,
    });
    response.end(url === "/user" ? (/user=(\w+)/.exec(headers.cookie ?? "")?.[1] ?? "") : body);
  }).listen(0, "127.0.0.1");
  await until(() => server.listening);
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  running = await startShell(
    { "page.html": "<!doctype html><title>Program</title><input id='own' autofocus>" },
    { webPages: true },
  );
  window = await running.open("page.html", { bounds });
  view = await running.shell.views!.create(window, { profile: "web", background: "#ffffff" });
  view.place(place, "shown");
  const loaded = new Promise<void>((resolve) => view.on("loaded", () => resolve()));
  await view.load(site);
  await loaded;
});

afterAll(async () => {
  await running.stop();
  server.close();
  server.closeAllConnections();
  rmSync(home, { recursive: true, force: true });
});

test("a site that refuses frames is used with keys and mouse beside the program's page", async () => {
  await click("#name");
  await until(() => view.focused);
  xdotool("type", "Ada");
  await until(async () => (await view.run("document.querySelector('#name').value")) === "Ada");
  await click("select");
  xdotool("key", "Down", "Return");
  await until(async () => (await view.run("document.querySelector('select').value")) === "Green");
  expect(window.isFocused()).toBe(true);
  expect(await window.contents.evaluate("document.querySelector('#own').value")).toBe("");
});

test("a pop-up signs in, and the site's own question waits for its user", async () => {
  const popup = new Promise<WebPage>((resolve) => view.on("popup", ({ page }) => resolve(page)));
  const stop = view.on("window-requested", (request) =>
    request.answer(request.clicked ? { popup: { width: 400, height: 300 } } : "deny"),
  );
  await click("#sign-in");
  const page = await popup;
  await until(() => page.run("document.hasFocus()"));
  xdotool("type", "Grace");
  xdotool("key", "Tab", "Return");
  await until(async () => (await textOf("#user")) === "Grace");
  await until(() => page.destroyed);
  stop();

  const asked = new Promise<PageQuestion>((resolve) => view.on("dialog", resolve));
  view.on("dialog", (question) => question.show());
  await click("#buy");
  expect(await asked).toMatchObject({ type: "confirm", message: "Buy?" });
  await new Promise((resolve) => setTimeout(resolve, 300));
  xdotool("key", "Return");
  expect(await (await asked).settled).toMatchObject({ yes: true });
  await until(async () => (await textOf("#buy")) === "Bought");
  expect(await running.shell.views!.session("web").cookies()).toMatchObject([{ name: "user" }]);
});

test("a pop-up may begin empty, and its opener leads it where pages of the web may be", async () => {
  const opened = new Promise<WebPage>((resolve) => view.on("popup", ({ page }) => resolve(page)));
  const stop = view.on("window-requested", (request) => request.answer({ popup: bounds }));
  await view.run("popup = open('about:blank', '', 'width=300'); 0", { world: "page" });
  const popup = await opened;
  stop();
  await view.run("popup.location = '/next'; 0", { world: "page" });
  await until(() => popup.title === "Next" && !popup.loading);
  const failed = new Promise((resolve) => popup.on("failed", resolve));
  const address = "https://app.zundra.invalid/pages/page.html";
  await view.run(`popup.location = "${address}"; 0`, { world: "page" });
  expect(await failed).toMatchObject({ address });
  popup.close();
});

test("files come and go", async () => {
  const path = join(home, "here.csv");
  const session = running.shell.views!.session("web");
  session.onDownload((_, { name }) => (name === "list.csv" ? path : undefined));
  const ended = new Promise((resolve) => {
    session.onDownloadEnded((_, { completed }) => resolve(completed));
  });
  await click("#list");
  expect([await ended, readFileSync(path, "utf8")]).toEqual([true, "a,b"]);

  const upload = join(home, "upload.txt");
  writeFileSync(upload, "text");
  await view.protocol.attach();
  const { root } = await view.protocol.send<{ root: { nodeId: number } }>("DOM.getDocument");
  const selector = { nodeId: root.nodeId, selector: "#file" };
  const { nodeId } = await view.protocol.send<{ nodeId: number }>("DOM.querySelector", selector);
  await view.protocol.send("DOM.setFileInputFiles", { nodeId, files: [upload] });
  view.protocol.detach();
  expect(await view.run("document.querySelector('#file').files[0].text()")).toBe("text");
});

test("keys that a browser uses for itself close nothing, and a search marks what it finds", async () => {
  await click("#name");
  const pressed: string[] = [];
  view.on("key", (event) => {
    pressed.push(event.key);
    event.preventDefault();
  });
  xdotool("key", "ctrl+w", "ctrl+t", "ctrl+f");
  await until(() => pressed.length === 3);
  expect(pressed).toEqual(["w", "t", "f"]);
  const found = new Promise((resolve) => view.on("found", resolve));
  view.find("shop");
  expect(await found).toEqual({ active: 1, matches: 1 });
  await view.run(`(() => {
    const frame = Object.assign(document.createElement("iframe"), { srcdoc: "<p>Shop in a frame" });
    const component = document.createElement("div");
    component.attachShadow({ mode: "open" }).innerHTML = "<p>Shop in a component";
    document.body.append(frame, component);
    return new Promise((resolve) => (frame.onload = resolve));
  })()`);
  const all = new Promise((resolve) => view.on("found", resolve));
  view.find("shop in");
  expect(await all).toEqual({ active: 1, matches: 2 });
  await view.run("document.querySelector('iframe').remove()");
  view.endFind();
});

test("the Tab key leads out of a page on both sides", async () => {
  for (const [field, key] of [
    ["#file", "Tab"],
    ["#name", "shift+Tab"],
  ] as const) {
    await click("h1");
    await until(() => view.focused);
    await view.run(`document.querySelector("${field}").focus()`);
    xdotool("key", key);
    await until(() => window.contents.evaluate("document.hasFocus()"));
    await until(() => !view.focused);
  }
  expect(window.isFocused()).toBe(true);
});

test("keys that are pressed while one page replaces another reach the program", async () => {
  const pressed: string[] = [];
  const stop = view.on("key", (event) => {
    pressed.push(event.key);
    event.preventDefault();
  });
  await click("#name");
  await until(() => view.focused);
  // Another site has a process of its own, and this one is never drawn unless it is finished.
  await view.load(`${site.replace("127.0.0.1", "localhost")}/slow`);
  await until(() => view.address.endsWith("/slow"));
  xdotool("key", "ctrl+w", "ctrl+t");
  await until(() => pressed.length === 2);
  finishSlow();
  await until(() => view.run("document.hasFocus()"));
  xdotool("key", "ctrl+f");
  await until(() => pressed.length === 3);
  stop();
  expect(pressed).toEqual(["w", "t", "f"]);
  await view.load(site);
  await until(() => view.title === "Shop" && !view.loading);
});

test("a page goes where it is led, and no further than its program lets it", async () => {
  const led = new Promise<void>((resolve) => {
    const stop = view.on("navigating", (event) => {
      event.preventDefault();
      stop();
      resolve();
    });
  });
  await click("#next");
  await led;
  expect(await view.run("document.title")).toBe("Shop");
  await view.load(`${site}/next`);
  await until(() => view.canGoBack && !view.loading);
  view.back();
  await until(() => view.canGoForward && view.title === "Shop");
  const judged = running.shell
    .views!.session("web")
    .onRequest(({ url }) => (url.endsWith("/user") ? "cancel" : "go"));
  expect(await view.run("fetch('/user').then(() => 'loaded', () => 'blocked')")).toBe("blocked");
  judged();
});

test("a click beside an open menu closes it, and does nothing in the page", async () => {
  const led: string[] = [];
  const stop = view.on("navigating", (event) => {
    event.preventDefault();
    led.push(event.address);
  });
  const menuIsOpen = () =>
    window.contents.evaluate("document.activeElement.localName === 'zundra-layer'");
  await click("#next");
  await until(() => led.length === 1 && view.focused);
  void running.shell.menus.popUp(window, [{ label: "Copy" }], { x: 700, y: 500 });
  await until(menuIsOpen);
  await point("#next", false);
  // A menu that has just come isn't closed by the keyboard's way to it.
  await new Promise((resolve) => setTimeout(resolve, 250));
  xdotool("click", "1");
  await until(() => view.focused);
  expect(led).toHaveLength(1);
  await click("#next");
  await until(() => led.length === 2);
  stop();
  // A page that was just kept from leaving can't be made to crash.
  await view.load(site);
  await until(() => !view.loading);
});

test("a page that crashes costs the others nothing, and can be loaded anew", async () => {
  const gone = new Promise((resolve) => view.on("gone", resolve));
  await view.protocol.attach();
  void view.protocol.send("Page.crash").catch(() => {});
  await gone;
  view.protocol.detach();
  expect(await window.contents.evaluate("document.title")).toBe("Program");
  await view.load(site);
  await until(async () => (await view.run("document.title").catch(() => "")) === "Shop");
});

test("a page that is busy without end, or leads to other programs, can still be left", async () => {
  const outside = new Promise((resolve) => view.on("outside", resolve));
  const later = performance.now() + 5000;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => later);
  await view.run("location = 'editor:open'; 0", { world: "page" });
  expect(await outside).toEqual({ address: "editor:open", clicked: false });
  clock.mockRestore();
  const stop = view.on("redirect", (event) => event.preventDefault());
  const led = new Promise((resolve) => view.on("redirect", ({ address }) => resolve(address)));
  await view.run("location = '/editor'; 0", { world: "page" });
  expect(await led).toBe("editor:open");
  await until(() => !view.loading);
  stop();
  expect(await view.run("document.title")).toBe("Shop");
  void view.run("for (;;);", { world: "page" }).catch(() => {});
  await view.load(`${site}/next`);
  await until(() => view.title === "Next" && !view.loading);
  await view.load(site);
  await until(() => view.title === "Shop" && !view.loading);
});

test("a page of the web finds no part of the program", async () => {
  const found = await view.run(
    `(() => {
      const look = (address) => fetch(address, { mode: "no-cors" }).then(() => "found", () => "nothing");
      const program = "https://app.zundra.invalid/pages/page.html";
      const script = \`const looked = (\${look})("\${program}").then((found) => "worker: " + found);
        const answer = (port) => looked.then((found) => port.postMessage(found));
        globalThis.onconnect = ({ ports: [port] }) => answer(port);
        if (!globalThis.SharedWorkerGlobalScope) answer(globalThis);\`;
      const address = "data:text/javascript," + encodeURIComponent(script);
      const answer = (port) => new Promise((resolve) => (port.onmessage = ({ data }) => resolve(data)));
      return Promise.all([
        look(program), look("isolated-app://a/"),
        answer(new Worker(address)), answer(new SharedWorker(address).port),
        typeof bridge, typeof tellShell, typeof webPage,
      ]);
    })()`,
    { world: "page" },
  );
  const nothing = ["nothing", "nothing", "worker: nothing", "worker: nothing"];
  expect(found).toEqual([...nothing, "undefined", "undefined", "undefined"]);
});

test("a public page reaches no server of this computer, and the program's page does", async () => {
  const reached: string[] = [];
  const local = createServer(({ url = "" }, response) => {
    reached.push(url);
    response.setHeader("content-type", "text/html").end("<!doctype html>");
  }).listen(0, "127.0.0.1");
  local.on("upgrade", ({ url = "" }, socket) => {
    reached.push(url);
    socket.destroy();
  });
  await until(() => local.listening);
  const host = `127.0.0.1:${(local.address() as AddressInfo).port}`;
  const ask = (from: string) => `(async () => {
    const ended = (thing) => new Promise((done) => (thing.onload = thing.onerror = thing.onclose = done));
    await fetch("http://${host}/${from}-fetch", { mode: "no-cors" }).catch(() => {});
    await ended(Object.assign(new Image(), { src: "http://${host}/${from}-image" }));
    await ended(new WebSocket("ws://${host}/${from}-socket"));
    const frame = Object.assign(document.createElement("iframe"), { src: "http://${host}/${from}-frame" });
    document.body.append(frame);
    await ended(frame);
  })()`;
  try {
    await view.load(`${site}/public`);
    await until(() => view.title === "Public" && !view.loading);
    await view.run(ask("public"), { world: "page" });
    await window.contents.evaluate(ask("program"));
    await view.load(site);
    await until(() => view.title === "Shop" && !view.loading);
    await view.run(ask("local"), { world: "page" });
    const ways = ["fetch", "image", "socket", "frame"];
    const all = ["program", "local"].flatMap((from) => ways.map((way) => `/${from}-${way}`));
    expect(reached).toEqual(all);
  } finally {
    local.close();
    local.closeAllConnections();
  }
});

test("pages of the web are light or dark as the program is", async () => {
  const isDark = "matchMedia('(prefers-color-scheme: dark)').matches";
  running.shell.theme.source = "dark";
  expect(await view.run(isDark)).toBe(true);
  running.shell.theme.source = "light";
  expect(await view.run(isDark)).toBe(false);
});

test("windows and pages that come and go leave nothing behind", async () => {
  const { browser } = shownWindowOf(window)!;
  const counts = async () => {
    const { targetInfos } = await browser.send<{ targetInfos: unknown[] }>("Target.getTargets");
    const { processInfo } = await browser.send<{ processInfo: { type: string }[] }>(
      "SystemInfo.getProcessInfo",
    );
    return [targetInfos.length, processInfo.filter(({ type }) => type === "renderer").length];
  };
  const [targets = 0, renderers = 0] = await counts();
  const { views } = running.shell;
  for (let round = 0; round < 3; round += 1) {
    const other = await running.open("page.html", { bounds });
    const options = { profile: "web", background: "#ffffff" };
    const pages = await Promise.all([views!.create(other, options), views!.create(other, options)]);
    for (const page of pages) {
      page.place(place, "shown");
      await page.load(site);
      await until(() => page.title === "Shop");
    }
    pages[0].close();
    other.close();
    await until(() => other.isDestroyed() && pages[1].destroyed);
  }
  // The browser may keep one process for the next page.
  await until(async () => {
    const [targetsNow = 0, renderersNow = 0] = await counts();
    return targetsNow <= targets && renderersNow <= renderers + 1;
  });
  expect(running.shell.windows.all()).toEqual([window]);
});

test("closing the window ends its pages, whatever they are doing", async () => {
  await click("#name");
  xdotool("type", "more");
  const ended = new Promise<void>((resolve) => view.on("destroyed", () => resolve()));
  window.close();
  await ended;
  expect(running.shell.windows.all()).toEqual([]);
});
