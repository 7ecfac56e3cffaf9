/**
 * Tells the answers that still matter from those that come too late: of the requests of one kind
 * only the newest counts.
 */
export class NewestRequest {
  #newest = 0;

  /** Begins a request; the returned function tells whether its answer still matters. */
  begin(): () => boolean {
    this.#newest += 1;
    const own = this.#newest;
    return () => own === this.#newest;
  }

  /** Whatever is on its way comes too late. */
  overtake(): void {
    this.#newest += 1;
  }
}
