import type { Clock } from "@zundra/system/clock";
/** A clock for tests: time passes only when they say so. */
export class ManualClock implements Clock {
  /** What has really passed, and what the clock shows besides. */
  #elapsed = 0;
  #offset: number;
  readonly #waiting = new Map<() => void, number>();

  constructor(time = "1970-01-01T00:00Z") {
    this.#offset = Date.parse(time);
  }

  readonly now = (): number => this.#offset + this.#elapsed;

  readonly after = (delayMs: number, callback: () => void): (() => void) => {
    const timer = () => callback();
    this.#waiting.set(timer, this.#elapsed + delayMs);
    return () => this.#waiting.delete(timer);
  };

  /** How many callbacks are still to come. */
  get pending(): number {
    return this.#waiting.size;
  }

  /** Somebody sets the computer's clock. */
  set(time: string): void {
    this.#offset = Date.parse(time) - this.#elapsed;
  }

  /** Lets time pass, and everything that happens in it. */
  async pass(durationMs: number): Promise<void> {
    const end = this.#elapsed + durationMs;
    for (;;) {
      const [next] = [...this.#waiting].toSorted(([, a], [, b]) => a - b);
      if (!next || next[1] > end) break;
      const [timer, time] = next;
      this.#waiting.delete(timer);
      this.#elapsed = time;
      timer();
      await settled();
    }
    this.#elapsed = end;
    await settled();
  }
}

/** Lets promises that wait for nothing else go on. */
export const settled = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));
