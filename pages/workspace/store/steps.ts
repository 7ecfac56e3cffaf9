/** For so long at most the page does nothing else, in milliseconds: a quarter of what a frame has. */
const longestStep = 4;

/** Comes after whatever waits already. Also hidden pages are called back at once, other than by timers. */
const nextTurn = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.addEventListener("message", () => {
      port1.close();
      resolve();
    });
    port1.start();
    port2.postMessage(null);
  });

/** Parts long work into steps, between which everything else has its turn. */
export class Steps {
  #begunAt = performance.now();

  /** Ask between small pieces of the work; then wait for `next()`. */
  get isOver(): boolean {
    return performance.now() - this.#begunAt > longestStep;
  }

  async next(): Promise<void> {
    await nextTurn();
    this.#begunAt = performance.now();
  }
}
