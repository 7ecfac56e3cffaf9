import type { Benchmark } from "./benchmark.ts";
import { openBenchPage } from "./bench-page.ts";

/** Other programs can only lengthen what is measured. */
async function leastOf(measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let run = 0; run < 5; run += 1) values.push(await measure());
  return Math.min(...values);
}

const inCloud = (what: string, script: string, limit: number): Benchmark => ({
  what: `Chats in the cloud: ${what}`,
  against: `${limit} ms`,
  aim: 1,
  async measure() {
    const page = await openBenchPage("cloud.html");
    const ours = await leastOf(() => page.evaluate<number>(script));
    await page.context().browser()?.close();
    return { ours, theirs: limit };
  },
});

export default [
  inCloud("longest pause while 5,000 come in", "arrivalPause()", 16),
  // A twentieth of what drawing it may take, so that nobody sees where it came from.
  inCloud("a word streamed to 100,000 characters", "wordTime(100_000)", 0.2),
  {
    what: "A letter in a draft of 100,000 characters",
    against: "the same without a service",
    aim: 1.2,
    async measure() {
      const page = await openBenchPage("cloud.html");
      const timeOf = (isInCloud: boolean) =>
        leastOf(() => page.evaluate<number>(`letterTime(100_000, ${isInCloud})`));
      const [ours, theirs] = [await timeOf(true), await timeOf(false)];
      await page.context().browser()?.close();
      return { ours, theirs };
    },
  },
] satisfies Benchmark[];
