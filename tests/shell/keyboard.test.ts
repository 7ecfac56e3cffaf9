import { execFileSync } from "node:child_process";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import type { PageQuestion, WebView } from "@zundra/shell/views";
import { shownWindowOf } from "@zundra/shell/windows/shown";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startShell, until, type RunningShell } from "./start-shell.ts";

const program = `<!doctype html><title>Program</title><input id="own" autofocus><input id="search">
  <script>
    onkeydown = (event) => {
      if (!event.ctrlKey || event.key !== "k") return;
      event.preventDefault();
      setTimeout(() => document.querySelector("#search").focus(), 100);
    };
  </script>`;

const pages: Readonly<Record<string, string>> = {
  "/greedy": `<title>Greedy</title><input id="field" autofocus style="width: 100%; height: 300px">
    <script>
      const field = document.querySelector("#field");
      setTimeout(() => field.focus(), 300);
    </script>`,
  "/asks": `<title>Asks</title><script>setTimeout(() => (document.title = "It is " + confirm("Really?")), 300)</script>`,
  "/insists": `<title>Insists</title><script>setTimeout(() => { while (!prompt("Name?")); }, 100)</script>`,
  "/next": "<title>Next</title>",
};

const bounds = { x: 100, y: 60, width: 1000, height: 700 };
const place = { x: 200, y: 100, width: 780, height: 580 };
let server: Server;
let site: string;
let running: RunningShell;
let window: ShellWindow;
let view: WebView;
let questions: PageQuestion[];

const xdotool = (...args: string[]) => execFileSync("xdotool", args);
const clickAt = (x: number, y: number) =>
  xdotool("mousemove", `${bounds.x + x}`, `${bounds.y + y}`, "click", "1");
const clickProgram = () => clickAt(80, 20);
const clickPage = () => clickAt(place.x + 300, place.y + 150);
const written = (field: string) =>
  window.contents.evaluate(`document.querySelector("#${field}").value`);
const inPage = () => view.run("document.querySelector('#field').value");

async function open(path: string): Promise<void> {
  const loaded = new Promise<void>((resolve) => view.on("loaded", () => resolve()));
  await view.load(site + path);
  await loaded;
}

beforeAll(async () => {
  server = createServer(({ url = "" }, response) => {
    response.setHeader("content-type", "text/html").end(`<!doctype html>${pages[url] ?? ""}`);
  }).listen(0, "127.0.0.1");
  await until(() => server.listening);
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  running = await startShell({ "page.html": program }, { webPages: true });
  window = await running.open("page.html", { bounds });
  view = await running.shell.views!.create(window, { profile: "web", background: "#ffffff" });
  view.place(place, "shown");
  view.on("dialog", (question) => {
    questions.push(question);
    question.show();
  });
  questions = [];
});
afterAll(async () => {
  await running.stop();
  server.close();
  server.closeAllConnections();
});

test("the keyboard is whose the user gave it to, whatever pages want", async () => {
  clickProgram();
  await open("/greedy");
  await sleep(500);
  xdotool("type", "mine");
  await until(async () => (await written("own")) === "mine");
  expect(await inPage()).toBe("");

  clickPage();
  await until(() => view.focused);
  await window.contents.evaluate("document.querySelector('#search').focus()");
  xdotool("type", "yours");
  await until(async () => (await inPage()) === "yours");

  xdotool("key", "ctrl+k");
  await until(() => window.contents.evaluate("document.hasFocus()"));
  xdotool("type", "beans");
  await until(async () => (await written("search")) === "beans");
  expect(await inPage()).toBe("yours");
});

test("what a page asks gets no key of somebody who writes elsewhere", async () => {
  clickProgram();
  await open("/asks");
  await until(() => questions.length > 0);
  await sleep(300);
  xdotool("type", " and on ");
  xdotool("key", "Return");
  await until(async () => (await written("own")) === "mine and on ");
  expect(view.title).toBe("Asks");

  view.focus();
  await sleep(300);
  xdotool("key", "Return");
  await until(() => view.title === "It is true");
});

test("a page that asks without end can be left, and costs no other anything", async () => {
  const { targetId } = shownWindowOf(window)!;
  questions = [];
  await open("/insists");
  await until(() => questions.length > 0);
  await open("/next");
  expect(view.title).toBe("Next");
  // A browser that had to be started anew would have another.
  expect(shownWindowOf(window)?.targetId).toBe(targetId);
});

test("who wrote in the program goes on there when a page is hidden, also after another window", async () => {
  await open("/greedy");
  clickPage();
  await until(() => view.focused);
  clickProgram();
  const other = await running.open("page.html", { bounds });
  await until(() => other.isFocused());
  other.destroy();
  await until(() => window.isFocused());
  await window.contents.evaluate("document.querySelector('#own').value = ''");
  view.place(place, "asleep");
  await sleep(200);
  xdotool("type", "still mine");
  await expect.poll(() => written("own")).toBe("still mine");
});
