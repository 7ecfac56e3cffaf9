const stopped = "Google inference has stopped. Retry after the API key update finishes.";

/**
 * Lets work on Google's side begin only while the key that it began with still counts. Who starts something
 * takes the generation first, and asks again after every wait.
 */
export class InferenceGate {
  #generation = 0;
  #closed = 0;

  get generation(): number {
    return this.#generation;
  }

  get isOpen(): boolean {
    return this.#closed === 0;
  }

  assertInferenceAvailable = (generation = this.#generation): void => {
    if (!this.isOpen || generation !== this.#generation) throw new Error(stopped);
  };

  /** Lets nothing in until the function that comes back is called; what began before never gets in again. */
  close(): () => void {
    this.#generation += 1;
    this.#closed += 1;
    let isClosed = true;
    return () => {
      if (isClosed) this.#closed -= 1;
      isClosed = false;
    };
  }
}
