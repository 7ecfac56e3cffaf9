import { setImmediate as nextLoopTurn } from "node:timers/promises";

/** How long the main thread may be held at a time: a quarter of a frame, since others need it too. */
const stepMs = 4;

/** Up to this size, a file is read or written sooner than another thread takes the work over. */
export const quickBytes = 256 * 1024;

let stepEnd = 0;

/** Gives everything else its turn once a step has taken its time. */
export async function nextStep(): Promise<void> {
  if (performance.now() < stepEnd) return;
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
