import type { Clock } from "../../main/windows/clock.ts";

/** A clock that stands still until the test lets time pass. */
export class FakeClock implements Clock {
  #now = 0;
  readonly #ahead = new Set<{ at: number; action: () => void }>();

  /** How much is still to be done. */
  get pending(): number {
    return this.#ahead.size;
  }

  now = () => this.#now;

  after = (ms: number, action: () => void) => {
    const entry = { at: this.#now + ms, action };
    this.#ahead.add(entry);
    return () => void this.#ahead.delete(entry);
  };

  /** Also lets whatever was waiting for an answer go on. */
  async pass(ms: number): Promise<void> {
    const end = this.#now + ms;
    for (let next = this.#nextUntil(end); next; next = this.#nextUntil(end)) {
      this.#now = next.at;
      this.#ahead.delete(next);
      next.action();
      await new Promise(setImmediate);
    }
    this.#now = end;
  }

  #nextUntil(end: number) {
    const due = [...this.#ahead].filter(({ at }) => at <= end);
    return due.toSorted((a, b) => a.at - b.at)[0];
  }
}
