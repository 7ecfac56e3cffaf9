import { CancelledError } from "@zundra/system/limits";

interface Share<Result> {
  result: Promise<Result>;
  withdraw: () => void;
}

/** Work that several consumers wait for. It is cancelled when the last of them has withdrawn. */
export class SharedJob<Result> {
  readonly #controller = new AbortController();
  readonly #outcome: Promise<Result>;
  readonly #shares = new Map<unknown, Share<Result>>();

  constructor(run: (signal: AbortSignal) => Promise<Result>) {
    this.#outcome = Promise.resolve().then(() => run(this.#controller.signal));
    // Each share passes a failure on; when all have withdrawn, nobody is left to hear of it.
    this.#outcome.catch(() => {});
  }

  get cancelled(): boolean {
    return this.#controller.signal.aborted;
  }

  /** The outcome for one consumer, who may ask for it again. */
  join(consumer: unknown): Promise<Result> {
    const existing = this.#shares.get(consumer);
    if (existing) return existing.result;
    let withdraw!: () => void;
    const result = new Promise<Result>((resolve, reject) => {
      withdraw = () => reject(new CancelledError("Agent preparation was cancelled."));
      this.#outcome.then(resolve, reject);
    });
    this.#shares.set(consumer, { result, withdraw });
    return result;
  }

  /** Ends one consumer's wait at once; the promise ends when no cancelled work is left running. */
  async withdraw(consumer: unknown): Promise<void> {
    const share = this.#shares.get(consumer);
    if (!share) return;
    this.#shares.delete(consumer);
    share.withdraw();
    if (this.#shares.size === 0) await this.cancel();
  }

  async cancel(): Promise<void> {
    this.#controller.abort(new CancelledError("Agent preparation was cancelled."));
    await this.settled();
  }

  async settled(): Promise<void> {
    await this.#outcome.catch(() => {});
  }
}

/** At most one job of each name. */
export class SharedJobs<Result> {
  readonly #jobs = new Map<string, SharedJob<Result>>();

  get(name: string): SharedJob<Result> | undefined {
    return this.#jobs.get(name);
  }

  all(): SharedJob<Result>[] {
    return [...this.#jobs.values()];
  }

  /**
   * The running job of this name, or a new one. A cancelled job may still be cleaning up: wait until
   * it has settled, then ask again.
   */
  open(name: string, run: (signal: AbortSignal) => Promise<Result>): SharedJob<Result> {
    const running = this.#jobs.get(name);
    if (running) return running;
    const job = new SharedJob(async (signal) => {
      try {
        return await run(signal);
      } finally {
        this.#jobs.delete(name);
      }
    });
    this.#jobs.set(name, job);
    return job;
  }
}
