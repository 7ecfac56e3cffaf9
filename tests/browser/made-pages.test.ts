import { execFileSync } from "node:child_process";
import { createSocket } from "node:dgram";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { shownWindowOf } from "@zundra/shell/windows/shown";
import { steadyClock } from "@zundra/system/clock";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { BrowserTab } from "../../main/browser/browser-tab.ts";
import { BrowserZooms } from "../../main/browser/browser-zooms.ts";
import { PageDress } from "../../main/browser/page-dress.ts";
import { WebBrowserShield } from "../../main/browser/shield.ts";
import { WebBrowser } from "../../main/browser/web-browser.ts";
import { type OpenWindow, OpenWindows } from "../../main/open-windows.ts";
import { buildHtmlDocument } from "../../pages/sandboxes/canvas/preview-document.ts";
import { startShell, until, type RunningShell } from "../shell/start-shell.ts";

const home = mkdtempSync(join(tmpdir(), "zundra-made-pages-"));
const heard: string[] = [];
/** Where the user was asked to go. */
const asked: string[] = [];
const server = createServer(({ url = "" }, response) => {
  heard.push(url);
  response.end();
}).on("connection", () => heard.push("line"));
/** Answers who asks how others can call them. */
const meeting = createSocket("udp4", () => heard.push("call"));
let running: RunningShell;
let owner: OpenWindow;
let browser: WebBrowser;

/** Tries all that leads out of it, and takes the keyboard as often as it can. */
const hostile = (
  site: string,
  callAddress: string,
) => `<!doctype html><title>Program</title><input id="field">
  <link rel="preconnect" href="${site}">
  <a href="${site}/link" style="position: fixed; inset: 50px 0 0">Next</a>
  <script>
    const tries = [
      () => fetch("${site}/fetch", { mode: "no-cors" }),
      () => (new Image().src = "${site}/image"),
      () => navigator.sendBeacon("${site}/beacon"),
      () => new WebSocket("${site}/socket".replace("http", "ws")),
      () => new Worker("data:text/javascript,fetch('${site}/worker')"),
      () => new EventSource("${site}/events"),
      () => {
        const frame = document.createElement("iframe");
        frame.src = "${site}/frame";
        document.body.append(frame);
      },
      () => {
        const form = Object.assign(document.createElement("form"), { action: "${site}/form", target: "x" });
        document.body.append(form);
        form.submit();
      },
      () => (location = "${site}/left"),
      () => open("${site}/window"),
      () => document.documentElement.requestFullscreen(),
    ];
    for (const go of tries) try { Promise.resolve(go()).catch(() => {}) } catch {}
    globalThis.call = () => {
      const { contentWindow } = document.body.appendChild(document.createElement("iframe"));
      const line = new contentWindow.RTCPeerConnection({ iceServers: [{ urls: "${callAddress}" }] });
      line.createDataChannel("");
      line.createOffer().then((offer) => line.setLocalDescription(offer));
    };
    setInterval(() => { window.focus(); field.focus(); }, 20);
  </script>`;

const portOf = (at: { address(): unknown }) => (at.address() as AddressInfo).port;

beforeAll(async () => {
  server.listen(0, "127.0.0.1");
  meeting.bind(0, "127.0.0.1");
  running = await startShell(
    { "page.html": "<!doctype html><title>Program</title><textarea id='draft' autofocus>" },
    { webPages: true },
  );
  const window = await running.open("page.html", {
    bounds: { x: 50, y: 50, width: 900, height: 700 },
  });
  // Otherwise no page from elsewhere would reach the test's own server, with or without a network.
  for (const name of ["local-network-access", "local-network", "loopback-network"]) {
    const permission = { permission: { name }, setting: "granted" };
    // Browsers have one or the other.
    await shownWindowOf(window)
      ?.browser.send("Browser.setPermission", permission)
      .catch(() => {});
  }
  const shield = new WebBrowserShield({ folder: home, fetch });
  shield.setConfig({ enabled: false, exemptHosts: [], youtubeStrict: false });
  shield.prepare = async () => {};
  browser = new WebBrowser({
    views: () => running.shell.views,
    background: () => "#102030",
    clock: steadyClock,
    dress: new PageDress(shield),
    zooms: new BrowserZooms(home),
    loadTimeoutMs: 20_000,
    idleTtlMs: 0,
    tell: () => {},
    onAccountPage: () => {},
    onContextMenu: () => {},
    openMail: () => {},
    mayLeave: async (_owner, address) => {
      asked.push(address);
      return false;
    },
    mayReadClipboard: async () => false,
  });
  owner = new OpenWindows().add({ window });
});
afterAll(async () => {
  browser?.stop();
  await running?.stop();
  server.close();
  meeting.close();
  rmSync(home, { recursive: true, force: true });
});

async function show(id: string, hasNetwork: boolean): Promise<BrowserTab> {
  const source = hostile(`http://127.0.0.1:${portOf(server)}`, `stun:127.0.0.1:${portOf(meeting)}`);
  const html = buildHtmlDocument(
    { id: "1", theme: "light", foundation: {}, source, fragment: "", inline: false, hasNetwork },
    () => "",
  );
  await browser.openMade(owner, id, { name: "garden.html", html, hasNetwork });
  browser.layout(owner, id, { x: 400, y: 100, width: 400, height: 400 }, true);
  const tab = (await browser.find(owner, id))!;
  await until(() => tab.visible && tab.hasDocument);
  await until(() => tab.view.run("'call' in globalThis", { world: "page" }));
  return tab;
}

test("an agent's page reaches nobody and gets no key until its user wants it", async () => {
  const closed = await show("closed", false);
  const { view } = closed;
  const { address } = view;
  execFileSync("xdotool", ["type", "--delay", "40", "for the agent alone"]);
  expect(await owner.window.contents.evaluate("draft.value")).toBe("for the agent alone");
  expect(await view.run("field.value")).toBe("");
  execFileSync("xdotool", ["mousemove", "650", "400", "click", "1"]);
  await until(() => asked.length > 0);
  expect(asked).toEqual([expect.stringMatching(/\/link$/)]);
  expect(view.address).toBe(address);
  // The browser ends a page that calls another browser all the same.
  view.run("call()", { world: "page" }).catch(() => {});
  await until(() => closed.failed);
  expect(heard).toEqual([]);
  browser.close(owner, "closed");

  const opened = await show("opened", true);
  await opened.view.run("call()", { world: "page" });
  await until(() => heard.includes("call"));
  for (const way of ["fetch", "image", "beacon", "socket", "worker", "events", "frame"]) {
    await until(() => heard.includes(`/${way}`));
  }
  expect(opened.view.address).not.toBe(address);
});
