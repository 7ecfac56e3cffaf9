import { setTimeout as sleep } from "node:timers/promises";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import { shownWindowOf } from "@zundra/shell/windows/shown";
import { readPage, type Send } from "../../main/browser/agents/page-reader.ts";
import { PageReferences } from "../../main/browser/agents/page-references.ts";
import { startShell } from "../shell/start-shell.ts";
import { html, openBareWindow } from "./bare-window.ts";
import { type Benchmark, inTurns, middle, timeOpening, watchPauses } from "./benchmark.ts";

/** A line to a page, for whoever uses it from outside. */
interface Line {
  send(method: string, params?: Record<string, unknown>): Promise<unknown>;
}

const page = `<!doctype html><title>Long page</title><input id="field" autofocus>
  ${"<p>A line of text that has something to say.</p>".repeat(500)}`;
const address = `data:text/html,${encodeURIComponent(page)}`;

/** Beside a bare window: one that lies behind another is slowed down. */
const bounds = { x: 1080, y: 0, width: 800, height: 700 };

async function openProgram() {
  const running = await startShell({ "page.html": html }, { webPages: true });
  return { running, window: await running.open("page.html", { bounds }), close: running.stop };
}

async function openTab(
  { running, window }: Awaited<ReturnType<typeof openProgram>>,
  shown = address,
) {
  const views = running.shell.views;
  if (!views) throw new Error("This browser shows no pages of the web in windows.");
  const view = await views.create(window, { profile: "web", background: "#ffffff" });
  const loaded = new Promise<void>((resolve) => view.on("loaded", () => resolve()));
  view.place({ x: 0, y: 50, width: 800, height: 650 }, "shown");
  await view.load(shown);
  await loaded;
  return view;
}

/** Milliseconds from a key until its letter is drawn, in the middle of a few. */
async function timeKey(line: Line): Promise<number> {
  const start = performance.now();
  for (let key = 0; key < 20; key += 1) {
    await line.send("Input.dispatchKeyEvent", { type: "char", text: "x" });
    await line.send("Runtime.evaluate", {
      expression: "new Promise(requestAnimationFrame)",
      awaitPromise: true,
    });
  }
  return (performance.now() - start) / 20;
}

/** Milliseconds for a picture while the page is scrolled. */
async function timePictures(line: Line): Promise<number> {
  const count = `new Promise((resolve) => {
    const start = performance.now();
    let pictures = 0;
    const next = (now) => {
      pictures += 1;
      if (now - start < 1000) requestAnimationFrame(next);
      else resolve((now - start) / pictures);
    };
    requestAnimationFrame(next);
  })`;
  const counted = line.send("Runtime.evaluate", { expression: count, awaitPromise: true });
  for (let wheel = 0; wheel < 20; wheel += 1) {
    const turn = { type: "mouseWheel", x: 300, y: 300, deltaX: 0, deltaY: 120 };
    void line.send("Input.dispatchMouseEvent", turn);
    await sleep(40);
  }
  return ((await counted) as { result: { value: number } }).result.value;
}

const besideBareWindow = (what: string, time: (line: Line) => Promise<number>): Benchmark => ({
  what,
  against: "a bare window",
  aim: 1.3,
  async measure() {
    const program = await openProgram();
    const view = await openTab(program);
    const theirs = await openBareWindow();
    await theirs.page.send("Page.navigate", { url: address });
    // As the user's own keys, which nobody lends to the page.
    const { session } = view as typeof view & { session: Line };
    await sleep(500);
    const times = await inTurns(
      9,
      () => time(session),
      () => time(theirs.page),
    );
    await Promise.all([program.close(), theirs.close()]);
    return times;
  },
});

/** Of 10,000 elements. */
const largePage = `data:text/html,${encodeURIComponent(
  `<!doctype html><title>Large page</title>${"<p>Some <a href=/>link</a><button>Press</button> <b>text</b></p>".repeat(2500)}`,
)}`;

/** How long an agent reads, and how long all else waits for that at the most, in milliseconds. */
async function readLargePage(): Promise<{ time: number; pause: number }> {
  const program = await openProgram();
  const view = await openTab(program, largePage);
  await view.protocol.attach();
  await view.protocol.send("Accessibility.enable");
  const send: Send = (method, params) => view.protocol.send(method, params);
  const times: number[] = [];
  const pauses: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    await sleep(200);
    const longestPause = watchPauses();
    const start = performance.now();
    await readPage(send, new PageReferences(), "");
    times.push(performance.now() - start);
    pauses.push(longestPause());
  }
  await program.close();
  return { time: middle(times), pause: middle(pauses) };
}

/** Seconds that all processes of the window's browser have worked so far. */
async function workedTime(window: ShellWindow): Promise<number> {
  const info = await shownWindowOf(window)?.browser.send<{ processInfo: { cpuTime: number }[] }>(
    "SystemInfo.getProcessInfo",
  );
  return info?.processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0) ?? Infinity;
}

export default [
  {
    what: "From the start to a window that can hold pages of the web",
    against: "chromium --app",
    aim: 2,
    measure: () =>
      inTurns(
        7,
        () => timeOpening(openProgram),
        () => timeOpening(openBareWindow),
      ),
  },
  besideBareWindow("A key in a page of the web", timeKey),
  besideBareWindow("A picture while a page of the web is scrolled", timePictures),
  {
    what: "Eight idle pages of the web",
    against: "a tenth of a core",
    aim: 1,
    async measure() {
      const program = await openProgram();
      for (let tab = 0; tab < 8; tab += 1) {
        const view = await openTab(program);
        view.place({ x: 0, y: 50, width: 800, height: 650 }, "asleep");
      }
      await sleep(3000);
      const before = await workedTime(program.window);
      await sleep(5000);
      const worked = (await workedTime(program.window)) - before;
      await program.close();
      return { ours: worked / 5, theirs: 0.1 };
    },
  },
  {
    what: "What an agent reads of a page with 10,000 elements",
    against: "half a second",
    aim: 1,
    measure: async () => ({ ours: (await readLargePage()).time, theirs: 500 }),
  },
  {
    what: "The longest pause while an agent reads such a page",
    against: "a frame",
    aim: 1,
    measure: async () => ({ ours: (await readLargePage()).pause, theirs: 16 }),
  },
] satisfies Benchmark[];
