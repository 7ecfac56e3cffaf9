import type { CancellableEvent, Unsubscribe } from "./desktop-shell.ts";

/** The listeners of one event. A listener that throws keeps it from none of the others. */
export class Listeners<Args extends unknown[] = []> {
  readonly #entries = new Set<{ listener: (...args: Args) => void }>();

  readonly add = (listener: (...args: Args) => void): Unsubscribe => {
    const entry = { listener };
    this.#entries.add(entry);
    return () => void this.#entries.delete(entry);
  };

  emit(...args: Args): void {
    for (const { listener } of Array.from(this.#entries)) {
      try {
        listener(...args);
      } catch (error) {
        console.error(error);
      }
    }
  }

  get size(): number {
    return this.#entries.size;
  }
}

export function cancellableEvent(): CancellableEvent {
  let defaultPrevented = false;
  return {
    get defaultPrevented() {
      return defaultPrevented;
    },
    preventDefault() {
      defaultPrevented = true;
    },
  };
}
