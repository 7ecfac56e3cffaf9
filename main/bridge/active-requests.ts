import type { Clock } from "@zundra/system/clock";
import { BridgeError } from "./context.ts";

/** Work that the service waits for, and can call off. */
export class ActiveRequests {
  readonly #clock: Clock;
  readonly #changed: () => void;
  readonly #running = new Map<string, AbortController>();

  /** `changed` hears of each beginning and end. */
  constructor(clock: Clock, changed: () => void) {
    this.#clock = clock;
    this.#changed = changed;
  }

  get size(): number {
    return this.#running.size;
  }

  has(requestId: string): boolean {
    return this.#running.has(requestId);
  }

  /** The signal that `work` gets fires with `ended`, when the time is up, or when it is called off. */
  async run<Result>(
    requestId: string,
    { ended, withinMs }: { ended: AbortSignal; withinMs: number },
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const controller = new AbortController();
    const stop = this.#clock.after(withinMs, () => controller.abort(new BridgeError("expired")));
    this.#running.set(requestId, controller);
    this.#changed();
    try {
      return await work(AbortSignal.any([ended, controller.signal]));
    } finally {
      stop();
      this.#running.delete(requestId);
      this.#changed();
    }
  }

  cancel(requestId: string): void {
    this.#running.get(requestId)?.abort(new BridgeError("expired"));
  }

  cancelAll(): void {
    for (const requestId of Array.from(this.#running.keys())) this.cancel(requestId);
  }
}
