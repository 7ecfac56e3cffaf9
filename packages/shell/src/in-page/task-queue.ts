/** Runs tasks one after the other, and at once where nothing is in the way. */
export class TaskQueue {
  #blocks = 0;
  readonly #waiting: (() => void)[] = [];

  run(task: () => void): void {
    this.#waiting.push(task);
    this.#go();
  }

  /** Holds all tasks until the returned function is called. */
  block(): () => void {
    this.#blocks += 1;
    return () => {
      this.#blocks -= 1;
      this.#go();
    };
  }

  #go(): void {
    while (this.#blocks === 0 && this.#waiting.length > 0) this.#waiting.shift()?.();
  }
}
