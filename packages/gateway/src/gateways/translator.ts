import type { IncomingMessage } from "node:http";
import { Worker } from "node:worker_threads";
import { BodyTooLargeError, readBody } from "@zundra/system/request-body";
import { translate, type TranslationOrder } from "./translate.ts";
import type { ThreadOrder } from "./translation-thread.ts";
import script from "./translation-thread.ts?script";
import type { PackedTranslation } from "./translation.ts";

/** Bytes. To translate more would hold up the program for a large part of a frame. */
const longRequest = 300_000;
/** A conversation with many pictures. The API itself takes no more. */
const longestRequest = 100 * 1024 * 1024;
const idleMs = 60_000;

interface ThreadAnswer {
  id: number;
  translation?: PackedTranslation;
  error?: Error;
}

interface Waiting {
  resolve: (translation: PackedTranslation) => void;
  reject: (error: Error) => void;
}

/** Translates requests, long ones in a thread, which ends when there have been none for a while. */
export class Translator {
  readonly #waiting = new Map<number, Waiting>();
  #thread: Worker | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #lastId = 0;

  async translate(order: TranslationOrder, request: IncomingMessage): Promise<PackedTranslation> {
    const length = Number(request.headers["content-length"] ?? Infinity);
    if (length > longestRequest) throw new BodyTooLargeError("The request is too large.");
    if (length <= longRequest) return translate(order, await readBody(request, longRequest));
    return this.#translateInThread(order, request);
  }

  close(): void {
    clearTimeout(this.#idleTimer);
    void this.#thread?.terminate();
    this.#thread = undefined;
    this.#giveUp(new Error("The gateway has closed."));
  }

  /** The thread gets the request as it comes: to put it together would take long, too. */
  async #translateInThread(
    order: TranslationOrder,
    request: IncomingMessage,
  ): Promise<PackedTranslation> {
    const thread = this.#useThread();
    const id = (this.#lastId += 1);
    const tell = (message: Omit<ThreadOrder, "id">) => thread.postMessage({ id, ...message }, []);
    const translation = new Promise<PackedTranslation>((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
    });
    try {
      let length = 0;
      const pieces = request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>;
      for await (const piece of pieces) {
        length += piece.length;
        if (length > longestRequest) throw new BodyTooLargeError("The request is too large.");
        tell({ piece });
      }
      tell({ order });
    } catch (error) {
      tell({});
      this.#settle({ id, error: error as Error });
    }
    return translation;
  }

  #useThread(): Worker {
    clearTimeout(this.#idleTimer);
    this.#thread ??= this.#startThread();
    this.#thread.ref();
    return this.#thread;
  }

  #startThread(): Worker {
    const thread = new Worker(script, { eval: true });
    thread.on("message", (answer: ThreadAnswer) => this.#settle(answer));
    thread.on("error", (error: Error) => {
      this.#thread = undefined;
      this.#giveUp(error);
    });
    return thread;
  }

  #settle({ id, translation, error }: ThreadAnswer): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (translation) waiting?.resolve(translation);
    else waiting?.reject(error!);
    if (this.#waiting.size > 0) return;
    this.#thread?.unref();
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => this.close(), idleMs).unref();
  }

  #giveUp(error: Error): void {
    for (const { reject } of this.#waiting.values()) reject(error);
    this.#waiting.clear();
  }
}
