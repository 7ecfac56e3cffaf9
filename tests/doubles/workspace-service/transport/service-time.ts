import type { Clock } from "@zundra/system/clock";

/** The service's own time. No client's clock counts for anything. */
export class ServiceTime implements Clock {
  /** How far it is off. */
  offsetMs = 0;
  readonly #clock: Clock;
  readonly #waiting = new Set<() => void>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  readonly now = (): number => this.#clock.now() + this.offsetMs;
  readonly after: Clock["after"] = (delayMs, callback) => {
    const cancel = this.#clock.after(delayMs, () => {
      this.#waiting.delete(cancel);
      callback();
    });
    this.#waiting.add(cancel);
    return () => {
      this.#waiting.delete(cancel);
      cancel();
    };
  };

  /** Nothing that waits comes any more. */
  stop(): void {
    for (const cancel of this.#waiting) cancel();
    this.#waiting.clear();
  }

  /** Clients compare times as texts: all have one length, and never go back. */
  text(notBefore = ""): string {
    const now = new Date(this.now()).toISOString();
    return now > notBefore ? now : notBefore;
  }

  /** For what has to change with each step. */
  later(than: string): string {
    const next = than ? new Date(Date.parse(than) + 1).toISOString() : "";
    return this.text(next);
  }
}
