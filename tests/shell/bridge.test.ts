import { mkdirSync, readdirSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { Caller, ShellWindow } from "@zundra/shell/desktop-shell";
import { FileAnswer } from "@zundra/shell/file-answer";
import { pageOf } from "@zundra/shell/windows/shown";
import { startShell, until, type RunningShell } from "./start-shell.ts";

let running: RunningShell;
let window: ShellWindow;
/** Another site, whose frames have processes of their own. */
let site: Server;
let siteAddress: string;

const evaluate = (expression: string) => window.contents.evaluate(expression);

const page = () => `<!doctype html><title>Page</title>
<meta http-equiv="Content-Security-Policy"
  content="default-src 'none'; script-src 'self' 'unsafe-inline'; connect-src 'self' blob:; frame-src *">
<script>
  globalThis.atFirst = typeof bridge;
  globalThis.found = {};
  addEventListener("message", ({ data }) => Object.assign(found, data));
</script>
<iframe sandbox="allow-scripts" srcdoc="<script>
  parent.postMessage({ sandboxed: Object.keys(globalThis).filter((key) => /bridge|shell/i.test(key)) }, '*');
</script>"></iframe>
<iframe src="own-frame.html"></iframe>
<iframe src="${siteAddress}"></iframe>`;

/** A page that makes itself a line such as the bridge has, and calls with it. */
const intruder = `<!doctype html><title>Intruder</title><script>
  const node = new Text(JSON.stringify({ kind: "post", channel: "drafts", args: { values: [] } }));
  document.dispatchEvent(new MouseEvent("shell:line", { relatedTarget: node }));
  node.dispatchEvent(new Event("to-shell"));
</script>`;

const report = (name: string) => `<!doctype html><script>
  const found = Object.getOwnPropertyNames(globalThis).filter((key) => /bridge|shell/i.test(key));
  const call = { token: "guessed", channel: "draft", args: { values: [] } };
  fetch("https://app.zundra.invalid/-/call", { method: "POST", body: JSON.stringify(call) })
    .then(({ status }) => status, () => "refused")
    .then((forged) => parent.postMessage({ ${name}: found, ${name}Call: forged }, "*"));
</script>`;

beforeAll(async () => {
  site = createServer(({ url }, response) => {
    response.setHeader("content-type", "text/html");
    response.end(url === "/intruder" ? intruder : report("foreign"));
  }).listen(0, "127.0.0.1");
  await until(() => site.listening);
  siteAddress = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  running = await startShell({
    "page.html": page(),
    "own-frame.html": report("own"),
  });
  window = await running.open("page.html", { pageArguments: ["--first"] });
});

afterAll(async () => {
  await running.stop();
  site.close();
});

test("the bridge is there before any script of the page, and in no frame", async () => {
  expect(await evaluate("atFirst")).toBe("object");
  expect(await evaluate("bridge.arguments")).toEqual(["--first"]);
  expect(await evaluate("'use strict'; try { bridge.call = 1 } catch (error) { error.name }")).toBe(
    "TypeError",
  );
  await until(async () => Object.keys((await evaluate("found")) as object).length === 5);
  expect(await evaluate("found")).toEqual({
    sandboxed: [],
    own: [],
    ownCall: 404,
    foreign: [],
    foreignCall: "refused",
  });
});

test("another site has no line to the program, even in the place of its page", async () => {
  const posted: Caller[] = [];
  const { shell, open } = running;
  shell.calls.on("drafts", (caller) => posted.push(caller));
  const other = await open("own-frame.html");
  await other.contents.loadAddress(`${siteAddress}intruder`);
  expect(await other.contents.evaluate("document.title")).toBe("Intruder");
  other.destroy();
  expect(posted).toEqual([]);
});

describe("calls", () => {
  test("bring their arguments and their true sender, and take back a copy", async () => {
    let caller: Caller | undefined;
    const remove = running.shell.calls.handle("chats:get", (from, args) => {
      caller = from;
      return { count: args.length, absent: args[1] === undefined, last: args.at(-1) };
    });
    expect(await evaluate(`bridge.call("chats:get", ["a", undefined, { text: "“ü”" }])`)).toEqual({
      count: 3,
      absent: true,
      last: { text: "“ü”" },
    });
    expect(caller).toMatchObject({ mainFrame: true, file: `${running.folder}/page.html` });
    expect(caller?.contents).toBe(window.contents);
    remove();
  });

  test.each([
    ["an unknown channel", `"nobody", []`, 'Nothing answers "nobody".'],
    ["a handler that throws", `"fails", []`, "The chat is gone."],
    ["an answer that is no data", `"strange", []`, "BigInt"],
    ["large arguments that the handler refuses", `"short", ["x".repeat(1e7)]`, "Too long."],
    ["more than the main process can read", `"short", ["x".repeat(1e8)]`, "The call is too large."],
  ])("are rejected with a clear message: %s", async (_, args, message) => {
    const { calls } = running.shell;
    const handlers = {
      fails: () => Promise.reject(new Error("The chat is gone.")),
      strange: () => 1n,
      short: (_: Caller, [text]: readonly unknown[]) => {
        if (String(text).length > 1000) throw new Error("Too long.");
      },
    };
    const removers = Object.entries(handlers).map(([name, handler]) => calls.handle(name, handler));
    expect(await evaluate(`bridge.call(${args}).catch((error) => error.message)`)).toContain(
      message,
    );
    for (const remove of removers) remove();
  });

  test("that nobody waits for arrive, and blocking ones halt the page", async () => {
    const posted: unknown[] = [];
    running.shell.calls.on("app:ready", (_, args) => posted.push(args));
    running.shell.calls.handleBlocking("drafts:save", async (_, [draft]) => {
      window.contents.send("event");
      return { saved: draft };
    });
    await evaluate(`globalThis.seen = []; bridge.subscribe("event", () => seen.push("event"));`);
    const seenInCall = await evaluate(`(() => {
      bridge.post("app:ready", [1]);
      seen.push(bridge.callBlocking("drafts:save", ["text"]));
      try { bridge.callBlocking("nobody", []) } catch (error) { seen.push(error.message) }
      return [...seen];
    })()`);
    expect(seenInCall).toEqual([{ saved: "text" }, 'Nothing answers "nobody".']);
    await until(() => evaluate("seen.length === 3"));
    expect(posted).toEqual([[1]]);
  });
});

test("a file in an answer becomes its address", async () => {
  const file = Buffer.alloc(1_500_000, "ü");
  const answers = [
    new FileAnswer(file, "image/png"),
    { kind: "pdf", dataUrl: new FileAnswer(file, "application/pdf") },
    new FileAnswer(file, "video/mp4", "blob"),
  ];
  const remove = running.shell.calls.handle("file", (_, [at]) => answers[Number(at)]);
  const data = file.toString("base64");
  expect(await evaluate(`Promise.all([0, 1].map((at) => bridge.call("file", [at])))`)).toEqual([
    `data:image/png;base64,${data}`,
    { kind: "pdf", dataUrl: `data:application/pdf;base64,${data}` },
  ]);
  expect(
    await evaluate(`bridge.call("file", [2]).then(fetch).then((response) => response.blob())
      .then(async (blob) => [blob.type, blob.size, (await blob.text()).replaceAll("ü", "")])`),
  ).toEqual(["video/mp4", file.length, ""]);
  const lent = join(running.folder, "../profile/lent-files");
  expect(readdirSync(lent)).toEqual([]);

  // Nothing can be written there now, as on a full disk.
  rmSync(lent, { recursive: true });
  expect(await evaluate(`Promise.all([1, 2].map((at) => bridge.call("file", [at])))`)).toEqual([
    { kind: "pdf", dataUrl: `data:application/pdf;base64,${data}` },
    `data:video/mp4;base64,${data}`,
  ]);
  mkdirSync(lent);
  remove();
});

test("what no message can hold is refused, and the page goes on", async () => {
  writeFileSync(join(running.folder, "film.mp4"), "");
  truncateSync(join(running.folder, "film.mp4"), 80_000_000);
  expect(await evaluate(`fetch("film.mp4").then(({ status }) => status)`)).toBe(413);
  running.shell.calls.handleBlocking("long", async () => "x".repeat(80_000_000));
  const failure = `(() => { try { bridge.callBlocking("long", []) } catch (error) { return error.message } })()`;
  expect(await evaluate(failure)).toBe("The answer is too large.");
});

test("a file of the page is read by its address, up to a limit", async () => {
  const size = 1_500_000;
  const address = String(
    await evaluate(
      `URL.createObjectURL(new Blob([new Uint8Array(${size}).fill(200)], { type: "text/csv" }))`,
    ),
  );
  const { contents } = window;
  expect(Buffer.alloc(size, 200).equals(await contents.readBlob(address, size))).toBe(true);
  await expect(contents.readBlob(address, size - 1)).rejects.toThrow("too large");
  await expect(contents.readBlob(`${address}0`, size)).rejects.toThrow("Failed to fetch");
  await expect(contents.readBlob(siteAddress, size)).rejects.toThrow("no such file");
});

test("events reach every listener in order, whatever their size", async () => {
  await evaluate(`globalThis.seen = [];
    const listener = (...payload) => seen.push(payload.map((value) => value.length ?? value));
    globalThis.remove = bridge.subscribe("news", listener);
    bridge.subscribe("news", listener);`);
  // It goes over in pieces.
  const longest = 5_000_000;
  // No part of it may lose the mark that it begins with.
  window.contents.send("news", "\uFEFF".repeat(longest));
  window.contents.send("news");
  await until(() => evaluate("seen.length === 4"));
  await evaluate("remove()");
  window.contents.send("news", 5);
  await until(() => evaluate("seen.length === 5"));
  expect(await evaluate("seen")).toEqual([[longest], [longest], [], [], [5]]);
});

test("a dropped file has its path as soon as the page gets it, and other files have none", async () => {
  const { session } = pageOf(window)!;
  const file = `${running.folder}/page.html`;
  await evaluate(`addEventListener("dragover", (event) => event.preventDefault());
    addEventListener("drop", (event) => {
      event.preventDefault();
      globalThis.dropped = [...event.dataTransfer.files].map(bridge.pathForFile);
    });`);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"]) {
    await session.send("Input.dispatchDragEvent", { type, x: 300, y: 300, data });
  }
  await until(() => evaluate("globalThis.dropped"));
  expect(await evaluate("dropped")).toEqual([file]);
  expect(await evaluate(`bridge.pathForFile(new File(["text"], "a.txt"))`)).toBe("");
});
