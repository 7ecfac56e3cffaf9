/** Work that goes on once at a time for each key: whoever asks meanwhile gets the same outcome. */
export class SharedWork<Result> {
  readonly #running = new Map<string, Promise<Result>>();

  run(key: string, work: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(key);
    if (running) return running;
    const started = work().finally(() => this.#running.delete(key));
    this.#running.set(key, started);
    return started;
  }

  /** Resolves when all that is running now has ended, well or badly. */
  async ended(): Promise<void> {
    await Promise.allSettled(this.#running.values());
  }
}
