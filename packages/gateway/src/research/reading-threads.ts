import { Worker } from "node:worker_threads";
import { withLimits } from "@zundra/system/limits";
import { MediaInputError } from "../media-input-error.ts";
import type { DocumentOrder, DocumentText } from "./document-text.ts";
import type { PageContent } from "./page-content.ts";
import script from "./reading-thread.ts?script";

export interface PageOrder {
  kind: "page";
  bytes: Uint8Array;
  /** As the page's server calls it. */
  type: string;
  address: string;
}

export type ReadingOrder = PageOrder | (DocumentOrder & { kind: "document" });

const mostThreads = 3;
/** No page or document needs longer, unless it was made to. */
const patienceMs = 15_000;
const idleMs = 60_000;

/**
 * Threads that read pages and documents: a large or hostile one holds up nobody, and is given up after a while. They
 * end when nothing was read for a minute.
 */
class ReadingThreads {
  readonly #idle: Worker[] = [];
  readonly #waiting: (() => void)[] = [];
  #count = 0;
  #timer: NodeJS.Timeout | undefined;

  readPage = (order: Omit<PageOrder, "kind">, signal?: AbortSignal): Promise<PageContent> =>
    this.#read({ ...order, kind: "page" }, signal) as Promise<PageContent>;

  readDocument = (order: DocumentOrder, signal?: AbortSignal): Promise<DocumentText> =>
    this.#read({ ...order, kind: "document" }, signal) as Promise<DocumentText>;

  async #read(order: ReadingOrder, signal: AbortSignal | undefined): Promise<unknown> {
    const thread = await this.#take();
    try {
      const found = await withLimits({ signal, timeoutMs: patienceMs }, () => ask(thread, order));
      this.#giveBack(thread);
      return found;
    } catch (error) {
      if (error instanceof MediaInputError) this.#giveBack(thread);
      else this.#end(thread);
      throw error;
    }
  }

  async #take(): Promise<Worker> {
    clearTimeout(this.#timer);
    while (this.#idle.length === 0 && this.#count >= mostThreads) {
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
    const known = this.#idle.pop();
    if (known) return known;
    this.#count += 1;
    const limits = { maxOldGenerationSizeMb: 512 };
    const thread = new Worker(script, { eval: true, resourceLimits: limits });
    // Whoever waits for an answer hears of it; an idle thread fails for nobody.
    thread.on("error", () => undefined);
    return thread;
  }

  #giveBack(thread: Worker): void {
    thread.unref();
    this.#idle.push(thread);
    this.#waiting.shift()?.();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#idle.splice(0).forEach((idle) => this.#end(idle)), idleMs);
    this.#timer.unref();
  }

  #end(thread: Worker): void {
    this.#count -= 1;
    void thread.terminate();
    this.#waiting.shift()?.();
  }
}

/** A refusal leaves the thread well: it tells what is wrong with what it was given. */
function ask(thread: Worker, order: ReadingOrder): Promise<unknown> {
  thread.ref();
  return new Promise((resolve, reject) => {
    const hear = (answer: { found?: unknown; error?: string }) => {
      thread.off("error", reject);
      if (answer.error === undefined) resolve(answer.found);
      else reject(new MediaInputError(answer.error));
    };
    thread.once("message", hear);
    thread.once("error", reject);
    thread.postMessage(order, []);
  });
}

export const { readPage, readDocument } = new ReadingThreads();
