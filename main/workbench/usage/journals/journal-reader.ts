import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type {
  JournalAnswer,
  JournalList,
  JournalPart,
  ListOrder,
  ReadOrder,
} from "./journal-orders.ts";
import script from "./journal-thread.ts?script";

/** Reads journals beside the main process, as long as one pass over them takes. */
export class JournalReader {
  readonly #thread = new Worker(script, { eval: true });
  readonly #signal: AbortSignal;

  constructor(signal: AbortSignal) {
    // A thread that is gone would let us wait for ever.
    const end = new AbortController();
    this.#thread.once("exit", () => end.abort(new Error("Nobody reads journals any more.")));
    this.#signal = AbortSignal.any([signal, end.signal]);
    this.#thread.unref();
  }

  async list(order: Omit<ListOrder, "kind">): Promise<JournalList> {
    const answer = await this.#ask({ kind: "list", ...order });
    if ("list" in answer) return answer.list;
    throw new Error("error" in answer ? answer.error : "The journals could not be listed.");
  }

  /** Nothing for a journal that can't be read. */
  async read(order: Omit<ReadOrder, "kind">): Promise<JournalPart | undefined> {
    const answer = await this.#ask({ kind: "read", ...order });
    return "part" in answer ? answer.part : undefined;
  }

  async close(): Promise<void> {
    await this.#thread.terminate();
  }

  async #ask(order: ListOrder | ReadOrder): Promise<JournalAnswer> {
    this.#thread.postMessage(order, []);
    const [answer] = (await once(this.#thread, "message", { signal: this.#signal })) as [
      JournalAnswer,
    ];
    return answer;
  }
}
