import { News } from "./news.ts";

/** An answer as events. Whoever reads it gets all of them from the first, also when it is over. */
export class StepStream {
  readonly #frames: Uint8Array[] = [];
  readonly #news = new News();
  #hasEnded = false;
  #failure: { reason: unknown } | undefined;

  publish(event: object): void {
    if (this.#hasEnded) return;
    this.#frames.push(Buffer.from(`data: ${JSON.stringify(event)}\n\n`));
    this.#news.tell();
  }

  /** Nothing comes after it. With a reason it has failed. */
  finish(failure?: { reason: unknown }): void {
    this.#hasEnded = true;
    this.#failure = failure;
    this.#news.tell();
  }

  read(signal?: AbortSignal): ReadableStream<Uint8Array> {
    const left = new AbortController();
    let next = 0;
    return new ReadableStream<Uint8Array>(
      {
        pull: async (reader) => {
          while (next >= this.#frames.length && !this.#hasEnded && !left.signal.aborted) {
            signal?.throwIfAborted();
            await this.#news.next(signal, left.signal);
          }
          signal?.throwIfAborted();
          const frame = this.#frames[next];
          next += 1;
          if (frame) reader.enqueue(frame);
          else if (this.#failure) throw this.#failure.reason;
          else if (!left.signal.aborted) reader.close();
        },
        cancel: () => left.abort(),
      },
      { highWaterMark: 0 },
    );
  }
}
