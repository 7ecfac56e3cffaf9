import { askThread } from "@zundra/system/ask-thread";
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
  const order: CleaningOrder = { mime, bytes, rules };
  const limits = { timeoutMs, memoryMb: 1024 };
  const answer = await askThread<CleaningAnswer>(script, order, limits).catch((cause: unknown) => {
    throw new Error(cannotClean, { cause });
  });
  if ("error" in answer) throw new Error(answer.error);
  const { buffer, byteOffset, length } = answer.bytes;
  return Buffer.from(buffer, byteOffset, length);
}
