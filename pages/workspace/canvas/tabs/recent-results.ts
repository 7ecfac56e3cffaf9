/** Keeps what was made of the last few texts, so that a tab that comes back is there at once. */
export class RecentResults<Result> {
  readonly #most: number;
  readonly #make: (text: string) => Result;
  /** The newest first. */
  #known: readonly { text: string; result: Result }[] = [];

  constructor(most: number, make: (text: string) => Result) {
    this.#most = most;
    this.#make = make;
  }

  of(text: string): Result {
    const found = this.#known.find((entry) => entry.text === text);
    const entry = found ?? { text, result: this.#make(text) };
    const others = this.#known.filter((other) => other !== found);
    this.#known = [entry, ...others].slice(0, this.#most);
    return entry.result;
  }
}
