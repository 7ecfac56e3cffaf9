import type { Benchmark } from "./benchmark.ts";
import { middleOf } from "./benchmark.ts";
import { openBenchPage } from "./bench-page.ts";

/** In milliseconds, on a screen that shows 60 pictures a second. */
const frame = 1000 / 60;

const withManyChats = (what: string, script: string, limit: number): Benchmark => ({
  what: `With 5,000 chats: ${what}`,
  against: limit === frame ? "a frame" : `${limit} ms`,
  aim: 1,
  async measure() {
    const page = await openBenchPage("frame.html");
    await page.locator(".chat-row").first().waitFor();
    const ours = await middleOf(() => page.evaluate<number>(script));
    await page.context().browser()?.close();
    return { ours, theirs: limit };
  },
});

export default [
  withManyChats("show the search with its actions", "paletteTime()", frame),
  withManyChats("change one row of the sidebar", "renameTime()", 2),
  withManyChats("open a list of 100 schedules", "schedulesTime()", 50),
  withManyChats("hear of one of 100 schedules", "scheduleNewsTime()", frame),
  withManyChats("bring a row of the sidebar to its top", "moveTime()", frame),
] satisfies Benchmark[];
