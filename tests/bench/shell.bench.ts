import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { Connection, type Session } from "../../packages/shell/src/browser/connection.ts";
import { findBrowser } from "../../packages/shell/src/browser/find-browser.ts";
import { startShell } from "../shell/start-shell.ts";
import type { Benchmark } from "./benchmark.ts";

const html = "<!doctype html><title>Page</title><h1>Ready</h1>";

interface BareWindow {
  page: Session;
  close(): Promise<void>;
}

/** A window as anyone opens one: the page is loaded when it is there. */
async function openBareWindow(): Promise<BareWindow> {
  const profile = mkdtempSync(join(tmpdir(), "bare-browser-"));
  const args = [`--user-data-dir=${profile}`, `--app=data:text/html,${encodeURI(html)}`];
  if (process.getuid?.() === 0) args.push("--no-sandbox");
  const child = spawn(findBrowser(), ["--remote-debugging-pipe", "--no-first-run", ...args], {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const [, , , output, input] = child.stdio as unknown as [null, null, null, Writable, Readable];
  const connection = new Connection(input, output);
  const page = await new Promise<Session>((resolve) => {
    const browser = connection.session(({ method, params }) => {
      if (method !== "Target.attachedToTarget") return;
      const session = connection.session(({ method, params }) => {
        if (method === "Page.lifecycleEvent" && params.name === "load") resolve(session);
        // Answers a call with what it brought, in the smallest command that there is.
        if (method === "Runtime.bindingCalled") {
          session.tell("Runtime.evaluate", { expression: `answer(${String(params.payload)})` });
        }
      }, String(params.sessionId));
      session.tell("Page.enable");
      session.tell("Page.setLifecycleEventsEnabled", { enabled: true });
    });
    const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
    browser.tell("Target.setAutoAttach", attach);
  });
  return {
    page,
    async close() {
      connection.close();
      await new Promise((resolve) => child.on("exit", resolve));
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

async function openOurWindow() {
  const running = await startShell({ "page.html": html });
  // Beside a bare window: one that lies behind another is slowed down.
  const { contents } = await running.open("page.html", {
    bounds: { x: 1080, y: 0, width: 500, height: 500 },
  });
  return { running, contents, close: () => running.stop() };
}

const middle = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0;

/** In turns, so that a busy moment of the computer hits both. */
async function inTurns(rounds: number, ours: () => Promise<number>, theirs: () => Promise<number>) {
  const times = { ours: [] as number[], theirs: [] as number[] };
  for (let round = 0; round < rounds; round += 1) {
    times.theirs.push(await theirs());
    times.ours.push(await ours());
  }
  return { ours: middle(times.ours), theirs: middle(times.theirs) };
}

async function timeOpening(open: () => Promise<{ close(): Promise<void> }>): Promise<number> {
  const start = performance.now();
  const window = await open();
  const time = performance.now() - start;
  await window.close();
  return time;
}

/** Milliseconds for one call, as the page sees it. */
const timeCalls = (count: number, call: string) => `(async (i) => {
  const start = performance.now();
  for (; i < ${count}; i += 1) await ${call};
  return (performance.now() - start) / ${count};
})(0)`;

const benchmarks: Benchmark[] = [
  {
    what: "From the start to a loaded page in its window",
    against: "chromium --app",
    aim: 2,
    measure: () =>
      inTurns(
        7,
        () => timeOpening(openOurWindow),
        () => timeOpening(openBareWindow),
      ),
  },
  {
    what: "A small call of a page to the main process",
    against: "a bare protocol call",
    aim: 1.5,
    async measure() {
      const ours = await openOurWindow();
      const theirs = await openBareWindow();
      ours.running.shell.calls.handle("small", (_, [value]) => value);
      await theirs.page.send("Runtime.enable");
      await theirs.page.send("Runtime.addBinding", { name: "ask" });
      const bareCall =
        "new Promise((resolve) => { globalThis.answer = resolve; ask(JSON.stringify(i)); })";
      const evaluate = async (expression: string) => {
        const { result } = await theirs.page.send<{ result: { value: number } }>(
          "Runtime.evaluate",
          { expression, awaitPromise: true },
        );
        return result.value;
      };
      const times = await inTurns(
        15,
        async () =>
          Number(await ours.contents.evaluate(timeCalls(200, "bridge.call('small', [i])"))),
        () => evaluate(timeCalls(200, bareCall)),
      );
      await Promise.all([ours.close(), theirs.close()]);
      return times;
    },
  },
  {
    what: "An answer of 1 MB",
    against: "50 milliseconds",
    aim: 1,
    async measure() {
      const { running, contents, close } = await openOurWindow();
      const rows = Array.from({ length: 10_000 }, (_, id) => ({ id, text: "“word” ".repeat(7) }));
      running.shell.calls.handle("large", () => rows);
      const times: number[] = [];
      for (let round = 0; round < 15; round += 1) {
        times.push(Number(await contents.evaluate(timeCalls(1, "bridge.call('large', [])"))));
      }
      await close();
      return { ours: middle(times), theirs: 50 };
    },
  },
];

export default benchmarks;
