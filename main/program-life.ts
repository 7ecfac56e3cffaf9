/** Where the program stands between its start and its end, and the queue of what changes it. */
export class ProgramLife {
  /** The first window was asked for. Until then nothing is shown for requests from outside. */
  desktopReady = false;
  /** Taken back when a quit fails. */
  quitting = false;
  /** All services have stopped; nothing holds the next quit back. */
  shutdownComplete = false;
  #last: Promise<unknown> = Promise.resolve();

  /**
   * Runs changes of accounts, keys, preferences and outside apps one after the other, the end of the
   * program included. A failure is its caller's alone.
   */
  readonly serialize = <Result>(operation: () => Result | Promise<Result>): Promise<Result> => {
    const outcome = this.#last.then(operation);
    this.#last = outcome.catch(() => {});
    return outcome;
  };
}
