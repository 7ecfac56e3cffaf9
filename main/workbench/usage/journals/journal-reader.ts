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
    this.#signal = signal;
    this.#thread.unref();
  }

  async list(order: Omit<ListOrder, "kind">): Promise<JournalList> {
    const answer = await this.#ask({ kind: "list", ...order });
    if ("list" in answer) return answer.list;
    throw new Error("The journals could not be listed.");
  }

  async read(order: Omit<ReadOrder, "kind">): Promise<JournalPart> {
    const answer = await this.#ask({ kind: "read", ...order });
    if ("part" in answer) return answer.part;
    throw new Error("The journal could not be read.");
  }

  async close(): Promise<void> {
    await this.#thread.terminate();
  }

  async #ask(order: ListOrder | ReadOrder): Promise<JournalAnswer> {
    this.#thread.postMessage(order, []);
    const [answer] = (await once(this.#thread, "message", { signal: this.#signal })) as [
      JournalAnswer,
    ];
    if ("error" in answer) throw new Error(answer.error);
    return answer;
  }
}
