import type { SystemServices } from "@zundra/shell/desktop-shell";
import type { Clock } from "@zundra/system/clock";

const checkMs = 4000;

/** Keeps the computer from falling asleep while chats elsewhere have work under way here. */
export class StayAwake {
  readonly #system: Pick<SystemServices, "holdAwake">;
  readonly #isBusy: () => boolean;
  readonly #clock: Clock;
  #release: (() => void) | undefined;
  #isAsking = false;
  #stopCheck: (() => void) | undefined;

  constructor(system: Pick<SystemServices, "holdAwake">, isBusy: () => boolean, clock: Clock) {
    this.#system = system;
    this.#isBusy = isBusy;
    this.#clock = clock;
  }

  /** Looks again. Whatever may have changed the answer calls it; a system that refuses is asked again later. */
  readonly check = (): void => {
    this.#stopCheck?.();
    this.#stopCheck = undefined;
    if (!this.#isBusy()) {
      this.#release?.();
      this.#release = undefined;
      return;
    }
    this.#stopCheck = this.#clock.after(checkMs, this.check);
    if (!this.#release && !this.#isAsking) void this.#hold();
  };

  async #hold(): Promise<void> {
    this.#isAsking = true;
    try {
      const release = await this.#system.holdAwake();
      if (this.#isBusy()) this.#release = release;
      else release();
    } catch {
      // The next check asks again.
    } finally {
      this.#isAsking = false;
    }
  }
}
