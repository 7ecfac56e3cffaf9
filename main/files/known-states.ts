import type { Stats } from "node:fs";

/** A file may change once more within the same tick of its disk's clock. */
const tickMs = 50;

/** Changes with whatever anybody does to the file. */
export const stateOf = ({ dev, ino, mode, size, mtimeMs, ctimeMs }: Stats): string =>
  [dev, ino, mode, size, mtimeMs, ctimeMs].join(":");

/** What takes long to find out about files, kept for as long as they stay as they were. */
export class KnownStates<Value> {
  readonly #known = new Map<string, { state: string; value: Value }>();
  readonly #most: number;

  constructor(most = 10_000) {
    this.#most = most;
  }

  /** `state` and `changedAt` are those of before the files were read. */
  async find(
    key: string,
    { state, changedAt }: { state: string; changedAt: number },
    read: () => Promise<Value>,
  ): Promise<Value> {
    const known = this.#known.get(key);
    if (known?.state === state) return known.value;
    const isSettled = changedAt < Date.now() - tickMs;
    const value = await read();
    if (this.#known.size >= this.#most) this.#known.clear();
    if (isSettled) this.#known.set(key, { state, value });
    return value;
  }
}
