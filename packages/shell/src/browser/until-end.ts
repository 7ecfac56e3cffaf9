/** Fails whatever needs the browser when that ends. The promise of the end itself would remember all who ever asked. */
export class UntilEnd {
  readonly #waiting = new Set<() => void>();
  #hasEnded = false;

  constructor(ended: Promise<unknown>) {
    void ended.then(() => {
      this.#hasEnded = true;
      for (const fail of this.#waiting) fail();
    });
  }

  async wait<Result>(work: Promise<Result>): Promise<Result> {
    let fail = () => {};
    const end = new Promise<never>((_resolve, reject) => {
      fail = () => reject(new Error("The browser has ended."));
    });
    this.#waiting.add(fail);
    if (this.#hasEnded) fail();
    try {
      return await Promise.race([work, end]);
    } finally {
      this.#waiting.delete(fail);
    }
  }
}
