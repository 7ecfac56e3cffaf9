/** Questions that follow each other so quickly count as one row, in milliseconds. */
const pause = 500;
const mostInRow = 8;

/** Notices a frame that asks the user again and again: while it does, nobody can use the window, or even close it. */
export class Insistence {
  #frame = "";
  #count = 0;
  #closedAt = 0;

  /** Whether the question that the frame asks now is one too many. */
  asks(frame: string, now = Date.now()): boolean {
    const goesOn = frame === this.#frame && now - this.#closedAt < pause;
    this.#frame = frame;
    this.#count = goesOn ? this.#count + 1 : 1;
    return this.#count > mostInRow;
  }

  answered(now = Date.now()): void {
    this.#closedAt = now;
  }
}
