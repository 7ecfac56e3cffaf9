import { existsSync, openSync, readSync } from "node:fs";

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

export const middle = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0;

/** In turns, so that a busy moment of the computer hits both. */
export async function inTurns(
  rounds: number,
  ours: () => Promise<number>,
  theirs: () => Promise<number>,
) {
  const times = { ours: [] as number[], theirs: [] as number[] };
  for (let round = 0; round < rounds; round += 1) {
    times.theirs.push(await theirs());
    times.ours.push(await ours());
  }
  return { ours: middle(times.ours), theirs: middle(times.theirs) };
}

/** Milliseconds until the window is there. */
export async function timeOpening(
  open: () => Promise<{ close(): Promise<void> }>,
): Promise<number> {
  const start = performance.now();
  const window = await open();
  const time = performance.now() - start;
  await window.close();
  return time;
}

/** Milliseconds, without those in which the system let other programs run instead. Only Linux counts these. */
function ownClock(): () => number {
  const file = "/proc/thread-self/schedstat";
  if (!existsSync(file)) return () => performance.now();
  const counts = openSync(file, "r");
  const bytes = Buffer.alloc(64);
  return () => {
    const length = readSync(counts, bytes, 0, bytes.length, 0);
    const [, waitedNs] = bytes.toString("latin1", 0, length).split(" ");
    return performance.now() - Number(waitedNs) / 1e6;
  };
}

const now = ownClock();

/** Gives everything else its turn from now on. The result tells the longest time that it had to wait for us. */
export function watchPauses(): () => number {
  let longest = 0;
  let last = now();
  const look = () => {
    const at = now();
    longest = Math.max(longest, at - last);
    last = at;
  };
  const watch = () => {
    look();
    watching = setImmediate(watch);
  };
  let watching = setImmediate(watch);
  return () => {
    clearImmediate(watching);
    look();
    return longest;
  };
}

/** The middle of five runs, since other programs pause this one too. */
export async function middleOf(measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let run = 0; run < 5; run += 1) values.push(await measure());
  return values.toSorted((a, b) => a - b)[2] ?? Infinity;
}
