/** How much several pieces of work may hold together, in bytes. */
export class MemoryBudget {
  readonly #maximum: number;
  #held = 0;

  constructor(maximum: number) {
    this.#maximum = maximum;
  }

  get left(): number {
    return this.#maximum - this.#held;
  }

  /** For one piece of work, which gives back all that it has taken. */
  share(): MemoryShare {
    let taken = 0;
    return {
      get taken() {
        return taken;
      },
      reserve: (bytes) => {
        if (bytes > this.left) return false;
        this.#held += bytes;
        taken += bytes;
        return true;
      },
      release: () => {
        this.#held -= taken;
        taken = 0;
      },
    };
  }
}

export interface MemoryShare {
  readonly taken: number;
  /** False when it is too much; nothing is taken then. */
  reserve: (bytes: number) => boolean;
  release: () => void;
}
