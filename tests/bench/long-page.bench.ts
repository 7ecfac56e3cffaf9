import type { Benchmark } from "./benchmark.ts";
import { middleOf } from "./benchmark.ts";
import { openBenchPage } from "./bench-page.ts";

const withLongChat = (what: string, script: string, limit: number): Benchmark => ({
  what: `With 5,000 chats, and 500 turns in the open one: ${what}`,
  against: `${limit} ms`,
  aim: 1,
  async measure() {
    const page = await openBenchPage("long-chat.html");
    await page.locator(".chat-row").first().waitFor();
    const ours = await middleOf(() => page.evaluate<number>(script));
    await page.context().browser()?.close();
    return { ours, theirs: limit };
  },
});

export default [
  withLongChat("press a key in the composer", "keyPressTime()", 4),
  withLongChat("show what the agent has just written", "streamedTime()", 4),
  withLongChat("show the last turns of another one", "openTime()", 150),
  withLongChat("go back to one that is in memory", "returnTime()", 16),
] satisfies Benchmark[];
