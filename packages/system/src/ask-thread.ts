import { Worker } from "node:worker_threads";
import { type Limits, withLimits } from "./limits.ts";

interface ThreadLimits extends Limits {
  /** With more on its heap the thread fails, and the program goes on. */
  memoryMb?: number;
}

/** Has a script answer one order in a thread of its own, where a large or hostile one holds up nobody. */
export async function askThread<Answer>(
  script: string,
  order: unknown,
  { memoryMb, ...limits }: ThreadLimits = {},
): Promise<Answer> {
  const resourceLimits = memoryMb === undefined ? {} : { maxOldGenerationSizeMb: memoryMb };
  const thread = new Worker(script, { eval: true, resourceLimits });
  try {
    return await withLimits(
      limits,
      () =>
        new Promise<Answer>((resolve, reject) => {
          thread.once("message", resolve);
          thread.once("error", reject);
          thread.once("exit", () => reject(new Error("A thread ended without an answer.")));
          thread.postMessage(order, []);
        }),
    );
  } finally {
    await thread.terminate();
  }
}
