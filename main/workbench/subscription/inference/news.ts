/** Wakes whoever waits for something new. */
export class News {
  readonly #waiting = new Set<() => void>();

  tell(): void {
    for (const wake of this.#waiting) wake();
  }

  /** Settles at the next news, or when one of the signals fires. */
  next(...signals: readonly (AbortSignal | undefined)[]): Promise<void> {
    if (signals.some((signal) => signal?.aborted)) return Promise.resolve();
    return new Promise((resolve) => {
      const wake = () => {
        this.#waiting.delete(wake);
        for (const signal of signals) signal?.removeEventListener("abort", wake);
        resolve();
      };
      this.#waiting.add(wake);
      for (const signal of signals) signal?.addEventListener("abort", wake, { once: true });
    });
  }
}
