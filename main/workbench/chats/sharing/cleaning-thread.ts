import { parentPort } from "node:worker_threads";
import { cleanFile } from "./clean-file.ts";
import { cleaningBy, type CleaningRules } from "./cleaning.ts";

export interface CleaningOrder {
  mime: string;
  bytes: Uint8Array;
  rules: CleaningRules;
}

export type CleaningAnswer = { bytes: Uint8Array } | { error: string };

async function answer({ mime, bytes, rules }: CleaningOrder): Promise<CleaningAnswer> {
  try {
    const given = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
    return { bytes: await cleanFile(mime, given, cleaningBy(rules)) };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

/** Cleans one file in a thread of its own, which then ends. */
parentPort?.once("message", (order: CleaningOrder) => {
  void answer(order).then((result) => parentPort?.postMessage(result, []));
});
