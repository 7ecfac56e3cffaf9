/**
 * One row of `npm run bench`: what we do, measured in the same run beside something that anyone can
 * run. A file `name.bench.ts` has a list of them as its default export.
 */
export interface Benchmark {
  what: string;
  against: string;
  /** The ratio that we want to stay under. */
  aim: number;
  /** Both in the same unit, smaller is better. */
  measure(): Promise<{ ours: number; theirs: number }>;
}

/** The middle of `count` runs, in milliseconds. */
export async function medianTime(count: number, run: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let i = 0; i < count; i += 1) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  return times.toSorted((a, b) => a - b)[Math.floor(count / 2)] ?? 0;
}
