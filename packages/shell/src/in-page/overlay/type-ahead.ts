/** Longer pauses begin a new word, in milliseconds. */
const pause = 1000;

/** Finds an entry of a list by the first letters of its name, typed one after the other. */
export class TypeAhead {
  #typed = "";
  #last = -pause;

  /** Gives nothing when the key is none that writes, or no name begins so. */
  find(event: KeyboardEvent, names: readonly string[], current: number): number | undefined {
    if (event.key.length !== 1 || event.ctrlKey || event.metaKey || event.altKey) return undefined;
    if (event.timeStamp - this.#last >= pause) this.#typed = "";
    if (event.key === " " && !this.#typed) return undefined;
    this.#last = event.timeStamp;
    const letter = event.key.toLowerCase();
    // The same letter again and again walks through the names that begin with it.
    const walks = this.#typed === letter;
    if (!walks) this.#typed += letter;
    const start = this.#typed.length === 1 ? current + 1 : Math.max(current, 0);
    for (let step = 0; step < names.length; step++) {
      const index = (start + step) % names.length;
      if (names[index]?.toLowerCase().startsWith(this.#typed)) return index;
    }
    return undefined;
  }
}
