/** Why nothing begins, for whoever wanted it. */
export const closedFor = {
  newKey: "Google inference has stopped. Retry after the API key update finishes.",
  theEnd: "Zundra is stopping. Wait for shutdown to finish before sending.",
};

/**
 * Lets work on Google's side begin only while the key that it began with still counts. Who starts something
 * takes the generation first, and asks again after every wait.
 */
export class InferenceGate {
  #generation = 0;
  #closed = 0;
  #reason = closedFor.newKey;

  get generation(): number {
    return this.#generation;
  }

  get isOpen(): boolean {
    return this.#closed === 0;
  }

  assertInferenceAvailable = (generation = this.#generation): void => {
    if (!this.isOpen || generation !== this.#generation) throw new Error(this.#reason);
  };

  /** Lets nothing in until the function that comes back is called; what began before never gets in again. */
  close(reason = closedFor.newKey): () => void {
    this.#reason = reason;
    this.#generation += 1;
    this.#closed += 1;
    let isClosed = true;
    return () => {
      if (isClosed) this.#closed -= 1;
      isClosed = false;
    };
  }
}
