import type { Benchmark } from "./benchmark.ts";
import { middleOf } from "./benchmark.ts";
import { openBenchPage } from "./bench-page.ts";

export default [
  {
    what: "Change one field of a page with 300 chats, 500 items",
    against: "2 ms",
    aim: 1,
    async measure() {
      const page = await openBenchPage("store.html");
      await page.locator("#search").waitFor({ state: "attached" });
      const ours = await middleOf(() => page.evaluate<number>("commitTime(200)"));
      await page.context().browser()?.close();
      return { ours, theirs: 2 };
    },
  },
] satisfies Benchmark[];
