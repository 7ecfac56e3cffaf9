/** Fails whatever needs the browser when that ends. The promise of the end itself would remember all who ever asked. */
export class UntilEnd {
  readonly #waiting = new Set<(error: Error) => void>();
  #hasEnded = false;

  constructor(ended: Promise<unknown>) {
    void this.#watch(ended);
  }

  async wait<Result>(work: Promise<Result>): Promise<Result> {
    if (this.#hasEnded) throw hasEnded();
    let fail: ((error: Error) => void) | undefined;
    const end = new Promise<never>((_resolve, reject) => {
      fail = reject;
      this.#waiting.add(reject);
    });
    try {
      return await Promise.race([work, end]);
    } finally {
      if (fail) this.#waiting.delete(fail);
    }
  }

  async #watch(ended: Promise<unknown>): Promise<void> {
    await ended;
    this.#hasEnded = true;
    for (const fail of this.#waiting) fail(hasEnded());
  }
}

const hasEnded = () => new Error("The browser has ended.");
