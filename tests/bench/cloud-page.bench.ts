import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { openCloudPage } from "../cloud/cloud-page.ts";
import type { AgentHand } from "../doubles/agent-hand.ts";
import { startWorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";
import { type Benchmark, inTurns } from "./benchmark.ts";

const paragraph = `${"word ".repeat(100)}\n\n`;
const words = 200;

const path = "index.html?chat=chat";

/** A chat with an answer that is this long already, and grows. */
function beginAnswer(chats: AgentHand, length: number): { id: string } {
  chats.add({ id: "chat", title: "Tides" });
  chats.send("chat", { text: "Why?" });
  const text = paragraph.repeat(Math.ceil(length / paragraph.length));
  return chats.item("chat", { type: "agentMessage", text, status: "inProgress" });
}

/** Gives at each call how long a page has worked, in seconds. */
async function workOf(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  // What other programs do meanwhile doesn't count.
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN;
  };
}

/** Gives at each call how long a page works for one more word, in seconds. */
async function streamTo(page: Page, chats: AgentHand, answer: { id: string }) {
  await page.getByText("word").last().waitFor();
  const worked = await workOf(page);
  let round = 0;
  return async () => {
    round += 1;
    const before = await worked();
    for (let word = 0; word < words; word += 1) {
      chats.grow("chat", answer, "word ");
      await sleep(10);
    }
    chats.grow("chat", answer, `round${round}\n\n`);
    const isThere = `document.body.textContent.includes("round${round}")`;
    while (!(await page.evaluate(isThere))) await sleep(50);
    return ((await worked()) - before) / words;
  };
}

const streamed = (length: number): Benchmark => ({
  what: `A word streamed to ${length.toLocaleString("en")} characters, from the cloud`,
  against: "the same from the main process",
  aim: 1.2,
  async measure() {
    const browser = await launchBrowser();
    const service = await startWorkspaceService({ verifyIdToken: async (uid) => ({ uid }) });
    const { chats } = service.account("ada");
    const answer = beginAnswer(chats, length);
    const cloud = await openCloudPage(browser, service, { path });
    let answerHere = { id: "" };
    const here = await openWindow(browser, {
      fill: (program) => (answerHere = beginAnswer(program.chats, length)),
      path,
    });
    const ours = await streamTo(cloud.page, chats, answer);
    const theirs = await streamTo(here.page, here.program.chats, answerHere);
    const times = await inTurns(7, ours, theirs);
    await browser.close();
    await service.close();
    return times;
  },
});

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** Microseconds in which the thread itself ran. */
  tdur?: number;
  args: { name?: string };
}

/** The longest piece of work of a page, in milliseconds, without those in which other programs ran instead. */
function longestTask(trace: Buffer): number {
  const { traceEvents } = JSON.parse(trace.toString()) as { traceEvents: TraceEvent[] };
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid}:${tid}`;
  const isPage = ({ name, args }: TraceEvent) =>
    name === "thread_name" && args.name === "CrRendererMain";
  const pages = new Set(traceEvents.filter(isPage).map(threadOf));
  const tasks = traceEvents.filter((event) => pages.has(threadOf(event)));
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur)) / 1000;
}

const nameOf = (chat: number) => `Chat ${chat}`;

/** Chats that changed one after the other, the last one last. */
function addChats(chats: AgentHand, count: number): void {
  for (let minute = 0; minute < count; minute += 1) {
    const at = new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString();
    chats.add({ title: nameOf(minute), createdAt: at, updatedAt: at });
  }
}

async function untilListed(page: Page, count: number): Promise<void> {
  const isThere = `document.body.textContent.includes("${nameOf(count - 1)}")`;
  while (!(await page.evaluate(isThere))) await sleep(250);
  await sleep(1000);
}

/** While so many chats come to a page that knows none. */
async function arrivalPause(count: number): Promise<number> {
  const browser = await launchBrowser();
  const service = await startWorkspaceService({ verifyIdToken: async (uid) => ({ uid }) });
  const { page } = await openCloudPage(browser, service);
  await sleep(1000);
  await browser.startTracing(page, { categories: ["toplevel"] });
  addChats(service.account("ada").chats, count);
  await untilListed(page, count);
  const pause = longestTask(await browser.stopTracing());
  await browser.close();
  await service.close();
  return pause;
}

const frame: Benchmark = {
  what: "A page's longest pause while 5,000 chats come in",
  against: "16 ms",
  aim: 1,
  async measure() {
    // Other programs take the processor's caches from the page, which makes its work longer, never shorter.
    let least = Infinity;
    for (let run = 0; run < 5; run += 1) least = Math.min(least, await arrivalPause(5000));
    return { ours: least, theirs: 16 };
  },
};

/** Gives at each call how long a page works for one more letter of a draft, in seconds. */
async function typeInto(page: Page, chats: number) {
  await untilListed(page, chats);
  await page.locator("#prompt").click();
  const worked = await workOf(page);
  const letters = 60;
  return async () => {
    const before = await worked();
    for (let letter = 0; letter < letters; letter += 1) {
      await page.keyboard.press("x");
      await sleep(10);
    }
    return ((await worked()) - before) / letters;
  };
}

const letter: Benchmark = {
  what: "A letter in a draft, beside 5,000 chats from the cloud",
  against: "the same beside 60, without a service",
  aim: 1.2,
  async measure() {
    const browser = await launchBrowser();
    const service = await startWorkspaceService({ verifyIdToken: async (uid) => ({ uid }) });
    addChats(service.account("ada").chats, 5000);
    const cloud = await openCloudPage(browser, service);
    const here = await openWindow(browser, { fill: ({ chats }) => addChats(chats, 60) });
    const ours = await typeInto(cloud.page, 5000);
    const theirs = await typeInto(here.page, 60);
    const times = await inTurns(7, ours, theirs);
    await browser.close();
    await service.close();
    return times;
  },
};

export default [streamed(1000), streamed(100_000), frame, letter] satisfies Benchmark[];
