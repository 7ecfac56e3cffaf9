import { setImmediate as nextLoopTurn } from "node:timers/promises";

/** How long the main thread may be held at a time: a quarter of a frame, since others need it too. */
const stepMs = 4;

/** Up to this size, a file is read or written sooner than another thread takes the work over. */
export const quickBytes = 256 * 1024;

let stepEnd = 0;
let lastWaiting: Promise<void> = Promise.resolve();

/** Gives everything else its turn once a step has taken its time. Works side by side take turns, too. */
export async function nextStep(): Promise<void> {
  if (performance.now() < stepEnd) return;
  lastWaiting = lastWaiting.then(beginStep);
  await lastWaiting;
}

async function beginStep(): Promise<void> {
  await nextLoopTurn();
  stepEnd = performance.now() + stepMs;
}

/** Does `work` for one item after the other without holding the main thread for long. */
export async function mapInSteps<Item, Result>(
  items: Iterable<Item>,
  work: (item: Item) => Result | Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  for (const item of items) {
    await nextStep();
    results.push(await work(item));
  }
  return results;
}

/** Work that can pause wherever it yields. */
export type PausingWork<Result> = Generator<void, Result, void>;

export async function doInSteps<Result>(work: PausingWork<Result>): Promise<Result> {
  for (;;) {
    await nextStep();
    const { done, value } = work.next();
    if (done) return value;
  }
}

/** For the few places that can't wait. */
export function doAtOnce<Result>(work: PausingWork<Result>): Result {
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
  }
}
