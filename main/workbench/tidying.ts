import { type Clock, systemClock } from "@zundra/system/clock";

const dayMs = 24 * 60 * 60_000;
/** The user has begun to work by then, and a start is over. */
const afterStartMs = 10 * 60_000;
/** What nobody needs any more is kept so long. */
const keptMs = 7 * dayMs;

/** Removes something that has been of no use since `before`. */
export type Tidier = (before: number) => Promise<unknown>;

export interface TidyingOptions {
  isBusy: () => boolean;
  onProblem: (error: unknown) => void;
  clock?: Clock | undefined;
}

/** Once a day, in a quiet moment, removes what killed programs, deleted things and older versions have left. */
export class Tidying {
  readonly #options: TidyingOptions;
  readonly #clock: Clock;
  readonly #tidiers: Tidier[] = [];
  #cancel: (() => void) | undefined;
  #work: Promise<void> | undefined;

  constructor(options: TidyingOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.resume();
  }

  add(tidier: Tidier): void {
    this.#tidiers.push(tidier);
  }

  resume(): void {
    this.#cancel ??= this.#clock.after(afterStartMs, this.#begin);
  }

  async stop(): Promise<void> {
    this.#cancel?.();
    this.#cancel = undefined;
    await this.#work;
  }

  /** Does all of it now. */
  async tidy(): Promise<void> {
    const before = Date.now() - keptMs;
    for (const tidier of this.#tidiers) {
      try {
        await tidier(before);
      } catch (error) {
        this.#options.onProblem(error);
      }
    }
  }

  readonly #begin = (): void => {
    const isBusy = this.#options.isBusy();
    this.#cancel = this.#clock.after(isBusy ? afterStartMs : dayMs, this.#begin);
    if (!isBusy) this.#work ??= this.tidy().finally(() => (this.#work = undefined));
  };
}
