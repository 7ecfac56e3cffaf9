import type { Benchmark } from "./benchmark.ts";
import { middleOf } from "./benchmark.ts";
import { openBenchPage } from "./bench-page.ts";

const withLongChat = (what: string, script: string, limit: number): Benchmark => ({
  what: `5,000 chats, 500 turns: ${what}`,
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
  withLongChat("press a key", "keyPressTime()", 4),
  withLongChat("show a streamed word", "streamedTime()", 4),
  withLongChat("open another chat", "openTime()", 150),
  withLongChat("go back to one", "returnTime()", 16),
  withLongChat("unfold 400 steps", "unfoldTime()", 50),
] satisfies Benchmark[];
