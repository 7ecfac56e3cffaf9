import { Worker } from "node:worker_threads";
import { withLimits } from "@zundra/system/limits";
import { cannotClean, type CleaningRules } from "./cleaning.ts";
import type { CleaningAnswer, CleaningOrder } from "./cleaning-thread.ts";
import script from "./cleaning-thread.ts?script";

/** The largest file needs a few seconds, unless it was made to need more. */
const patienceMs = 60_000;

/**
 * A file as it goes out: a text without secrets and private paths, others without what they tell of their makers. A large
 * or hostile one holds up nobody, since a thread of its own looks through it.
 */
export async function cleanShareFile(
  mime: string,
  bytes: Buffer,
  rules: CleaningRules,
  timeoutMs = patienceMs,
): Promise<Buffer> {
  const thread = new Worker(script, {
    eval: true,
    resourceLimits: { maxOldGenerationSizeMb: 1024 },
  });
  try {
    const limits = { timeoutMs, timeoutMessage: cannotClean };
    const answer = await withLimits(limits, () => ask(thread, { mime, bytes, rules }));
    if ("error" in answer) throw new Error(answer.error);
    const { buffer, byteOffset, length } = answer.bytes;
    return Buffer.from(buffer, byteOffset, length);
  } finally {
    await thread.terminate();
  }
}

/** A thread that fails had too little memory. */
const ask = (thread: Worker, order: CleaningOrder): Promise<CleaningAnswer> =>
  new Promise((resolve, reject) => {
    thread.once("message", resolve);
    thread.once("error", (cause) => reject(new Error(cannotClean, { cause })));
    thread.postMessage(order, []);
  });
