import type { CDPSession, Page } from "playwright-core";
import { openBenchPage } from "./bench-page.ts";
import type { Benchmark } from "./benchmark.ts";

type Renderer = "ours" | "streamdown" | "react-markdown";

interface BenchPage {
  page: Page;
  session: CDPSession;
}

async function openPage(): Promise<BenchPage> {
  const page = await openBenchPage("markdown.html");
  const session = await page.context().newCDPSession(page);
  // What its thread computed, however busy the computer is.
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  return { page, session };
}

/** One page for all rows, made with the first. */
let opened: Promise<BenchPage> | undefined;
const benchPage = () => (opened ??= openPage());

/** How long the page's thread was at work so far, in milliseconds. */
async function workOf({ session }: BenchPage): Promise<number> {
  const { metrics } = await session.send("Performance.getMetrics");
  return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0);
}

async function timeWork(run: string): Promise<number> {
  const bench = await benchPage();
  const before = await workOf(bench);
  await bench.page.evaluate(run);
  return (await workOf(bench)) - before;
}

const steps = 80;

/** What it costs to draw the next few words of an answer that had this length. */
async function growingTime(renderer: Renderer, length: number): Promise<number> {
  const { page } = await benchPage();
  await page.evaluate(`bench.open("${renderer}", ${length}, ${steps})`);
  const time = await timeWork(`bench.grow("${renderer}")`);
  await page.evaluate("bench.close()");
  return time / steps;
}

async function drawingTime(renderer: Renderer): Promise<number> {
  const { page } = await benchPage();
  const time = await timeWork(`bench.open("${renderer}", ${longAnswer}, 0)`);
  await page.evaluate("bench.close()");
  return time;
}

const longAnswer = 100_000;

/** The least of some runs, in turns: whatever else the computer does only adds to it. */
async function leastInTurns(ours: () => Promise<number>, theirs: () => Promise<number>) {
  const times = { ours: [] as number[], theirs: [] as number[] };
  for (let run = 0; run < 6; run += 1) {
    times.ours.push(await ours());
    times.theirs.push(await theirs());
  }
  return { ours: Math.min(...times.ours), theirs: Math.min(...times.theirs) };
}

const growing = "More words in an answer of 100,000 characters";
const others = ["streamdown", "react-markdown"] as const;

const benchmarks: Benchmark[] = [
  {
    what: growing,
    against: "in a new one",
    aim: 1.5,
    measure: () =>
      leastInTurns(
        () => growingTime("ours", longAnswer),
        () => growingTime("ours", 0),
      ),
  },
  ...others.map((other) => ({
    what: growing,
    against: other,
    aim: 1,
    measure: () =>
      leastInTurns(
        () => growingTime("ours", longAnswer),
        () => growingTime(other, longAnswer),
      ),
  })),
  ...others.map((other) => ({
    what: "Drawing a finished answer of 100,000 characters",
    against: other,
    aim: 1,
    measure: () =>
      leastInTurns(
        () => drawingTime("ours"),
        () => drawingTime(other),
      ),
  })),
];

export default benchmarks;
