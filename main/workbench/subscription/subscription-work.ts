import { CancelledError } from "@zundra/system/limits";

interface Waiter {
  grant: () => void;
  refuse: (reason: Error) => void;
}

const texts = {
  stopping: "The Google AI subscription helper is stopping.",
  cancelled: "Google AI subscription request cancelled.",
};

/** Lets only some work at once go on the subscription, in the order in which it came. */
export class SubscriptionWork {
  readonly #most: number;
  readonly #waiting: Waiter[] = [];
  readonly #running = new Map<AbortController, Promise<unknown>>();
  #isStopping = false;

  constructor(mostAtOnce = 2) {
    this.#most = Math.max(1, mostAtOnce);
  }

  /**
   * Does the work when its turn has come. Its signal fires when nobody wants the result any more; the place is free
   * for the next only when it has settled.
   */
  async run<Result>(
    signal: AbortSignal | undefined,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    signal?.throwIfAborted();
    if (this.#isStopping) throw new CancelledError(texts.stopping);
    const controller = new AbortController();
    if (this.#running.size < this.#most) this.#running.set(controller, Promise.resolve());
    else await this.#wait(controller, signal);
    const cancel = () => controller.abort(signal?.reason);
    signal?.addEventListener("abort", cancel, { once: true });
    if (signal?.aborted) cancel();
    try {
      const result = work(controller.signal);
      this.#running.set(
        controller,
        result.catch(() => undefined),
      );
      return await result;
    } finally {
      signal?.removeEventListener("abort", cancel);
      this.#running.delete(controller);
      this.#admit();
    }
  }

  /** Settles when nothing of it is left. What comes later is done. */
  async abortAll(): Promise<void> {
    const reason = new CancelledError(texts.cancelled);
    for (const { refuse } of this.#waiting.splice(0)) refuse(reason);
    const running = [...this.#running];
    for (const [controller] of running) controller.abort(reason);
    await Promise.all(running.map(([, settled]) => settled));
  }

  /** The same, and nothing new begins meanwhile. */
  async stop(): Promise<void> {
    this.#isStopping = true;
    try {
      await this.abortAll();
    } finally {
      this.#isStopping = false;
    }
  }

  #wait(controller: AbortController, signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (end: () => void) => {
        signal?.removeEventListener("abort", leave);
        end();
      };
      const waiter: Waiter = {
        grant: () => {
          this.#running.set(controller, Promise.resolve());
          settle(resolve);
        },
        refuse: (reason) => settle(() => reject(reason)),
      };
      const leave = () => {
        this.#waiting.splice(this.#waiting.indexOf(waiter), 1);
        waiter.refuse(signal?.reason as Error);
      };
      this.#waiting.push(waiter);
      signal?.addEventListener("abort", leave, { once: true });
    });
  }

  #admit(): void {
    while (this.#running.size < this.#most) {
      const next = this.#waiting.shift();
      if (!next) return;
      next.grant();
    }
  }
}
