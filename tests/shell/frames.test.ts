import { createSocket } from "node:dgram";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import { startShell, until, userOf, type RunningShell } from "./start-shell.ts";

/** Plays the shell's own companion: it would hear what is written to the clipboard. */
const worker = `const tell = self.tellShell ?? (() => {});
  tell(JSON.stringify({ type: "worker-ready", workAreas: [] }));
  tell(JSON.stringify({ type: "page-ready", dark: true }));`;

const site = (address: string) => `<!doctype html>
  Another site<script>
  onclick = () => { top.location.href = "${address}/other" };
  new SharedWorker("/worker.js");
  navigator.serviceWorker.register("/worker.js");
</script>`;

const links = `<a href="https://example.com/left" style="position: fixed; inset: 0">Leave</a>`;

const player = `<a href="/sign-in" style="position: fixed; inset: 0">Sign in</a>`;

const page = (address: string) => `<!doctype html><title>Page</title>
  <iframe id="site" src="${address}"></iframe>
  <iframe id="links" src="${address}/links"></iframe>
  <iframe id="canvas" sandbox="allow-scripts" srcdoc="<button>Open</button><script>
    const ask = (name) => document.dispatchEvent(
      new CustomEvent('shell:window-open', { detail: 'https://example.com/' + name }));
    ask('unasked');
    onclick = () => { ask('first'); ask('second'); };
  </script>"></iframe>
  <iframe id="document" src="document.pdf"></iframe>
  <script>
    globalThis.ran = [];
    const address = (text) => URL.createObjectURL(new Blob([text], { type: "text/javascript" }));
    new Worker(address("postMessage('')")).onmessage = () => ran.push("worker");
    new AudioContext().audioWorklet.addModule(address("")).then(() => ran.push("worklet"));
  </script>`;

const pdf = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 144]>>endobj
trailer<</Root 1 0 R>>
%%EOF`;

/** Calls another browser, also from a frame in it. */
const caller = `<!doctype html><script>
  const call = (port) => {
    const line = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:" + port }] });
    line.createDataChannel("");
    line.createOffer().then((offer) => line.setLocalDescription(offer));
  };
  const port = new URL(location).searchParams.get("port");
  call(port);
  const inner = document.createElement("iframe");
  inner.srcdoc = "<script>(" + call + ")(" + port + ")</" + "script>";
  inner.onload = () => parent.postMessage("called", "*");
  document.documentElement.append(inner);
</script>`;

let running: RunningShell;
let window: ShellWindow;
let server: Server;
let address: string;

beforeAll(async () => {
  server = createServer(({ url }, response) => {
    const isWorker = url === "/worker.js";
    response.setHeader("content-type", isWorker ? "text/javascript" : "text/html");
    if (url === "/refused") response.statusCode = 403;
    const pages: Record<string, string> = { "/links": links, "/player": player };
    response.end(isWorker ? worker : (pages[url ?? ""] ?? site(address)));
  }).listen(0, "127.0.0.1");
  await until(() => server.listening);
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  running = await startShell(
    { "page.html": page(address), "document.pdf": pdf, "caller.html": caller },
    { frameExits: /\/sign-in$/ },
  );
  window = await running.open("page.html");
});
afterAll(async () => {
  await running.stop();
  server.close();
  server.closeAllConnections();
});

/** A frame that is just being drawn doesn't feel a click yet. */
async function clickUntil(selector: string, condition: () => unknown): Promise<void> {
  while (!(await condition())) {
    await userOf(window).click(selector);
    await Promise.race([until(condition), new Promise((resolve) => setTimeout(resolve, 2000))]);
  }
}

test("workers and worklets run, and none passes for a part of the shell", async () => {
  await until(() => window.contents.evaluate("ran.length === 2"));
  const { clipboard, theme, windows } = running.shell;
  expect(theme.dark).toBe(false);
  expect(windows.workAreas()).not.toEqual([]);
  await clipboard.writeText("secret");
  expect(await clipboard.readText()).toBe("secret");
});

test("a frame can't replace the window, and asks for others only when it is clicked", async () => {
  const led: unknown[] = [];
  const requested: string[] = [];
  window.contents.onWillNavigate(({ address, defaultPrevented }) =>
    led.push([address, defaultPrevented]),
  );
  window.contents.onWindowRequested((address) => requested.push(address));
  await clickUntil("#site", () => led.length === 1);
  expect(led).toEqual([[`${address}/other`, true]]);
  await clickUntil("#canvas", () => requested.length > 0);
  expect(await window.contents.evaluate("document.title")).toBe("Page");
  expect(window.contents.isLoading()).toBe(false);
  expect(requested).toEqual(["https://example.com/first"]);
  await clickUntil("#links", () => requested.length > 1);
  expect(requested[1]).toBe("https://example.com/left");
});

test("of frames that the page has named it is known which was refused, and which wants a window", async () => {
  const { contents } = window;
  const refused = new Promise((resolve) => contents.onFrameFailed(resolve));
  const asked: unknown[] = [];
  const stop = contents.onWindowRequested((...request) => asked.push(request));
  await contents.evaluate(`document.body.insertAdjacentHTML("afterbegin",
    '<iframe name="film" src="${address}/refused"></iframe>' +
    '<iframe name="player" id="player" src="${address}/player"></iframe>')`);
  expect(await refused).toEqual({ name: "film", address: `${address}/refused`, code: 403 });
  await until(async () => {
    await userOf(window).click("#player");
    return asked.length > 0;
  });
  stop();
  const frame = { name: "player", address: `${address}/player` };
  expect(asked[0]).toEqual([`${address}/sign-in`, frame]);
  await contents.evaluate(
    "for (const frame of document.querySelectorAll('[name]')) frame.remove()",
  );
});

test("Escape in a frame is told, in a PDF viewer, too", async () => {
  const told: string[] = [];
  let frame = "";
  window.contents.onFrameEscape(() => told.push(frame));
  for (frame of ["#canvas", "#document"]) {
    // A viewer takes a moment to be there.
    await until(async () => {
      await userOf(window).click(frame);
      await userOf(window).press("Escape");
      return told.includes(frame);
    });
  }
  expect(new Set(told)).toEqual(new Set(["#canvas", "#document"]));
});

test("a closed menu gives the focus back to a frame", async () => {
  const focused = () =>
    window.contents.evaluate("document.activeElement.id || document.activeElement.localName");
  await clickUntil("#canvas", async () => (await focused()) === "canvas");
  let isClosed = false;
  void running.shell.menus.popUp(window, [{ label: "One" }]).then(() => (isClosed = true));
  await until(async () => (await focused()) === "zundra-layer");
  // For a moment the browser may still bring the frame its keys.
  await until(async () => {
    await userOf(window).press("Escape");
    return isClosed;
  });
  await expect.poll(focused).toBe("canvas");
});

test("an address with a part behind # loads, and loads again", async () => {
  const { contents } = window;
  const part = `${contents.currentAddress()}#part`;
  await contents.loadAddress(part);
  await contents.evaluate("globalThis.isOld = true");
  await contents.loadAddress(part);
  expect(await contents.evaluate("typeof isOld")).toBe("undefined");
  expect([contents.isLoading(), contents.currentAddress()]).toEqual([false, part]);
});

test("a frame without network can't call another browser either", async () => {
  const calls = createSocket("udp4");
  let heard = 0;
  calls.on("message", () => heard++);
  await new Promise<void>((resolve) => calls.bind(0, "127.0.0.1", resolve));
  const show = (query: string) =>
    window.contents.evaluate(`new Promise((resolve) => {
      const frame = document.createElement("iframe");
      frame.sandbox = "allow-scripts";
      frame.src = "caller.html?port=${calls.address().port}${query}";
      document.body.append(frame);
      addEventListener("message", () => setTimeout(resolve, 500), { once: true });
    }).then(() => document.body.lastElementChild.remove())`);
  await show("&offline");
  expect(heard).toBe(0);
  await show("");
  await until(() => heard > 0);
  calls.close();
});
