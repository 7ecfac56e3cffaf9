import { useEffect, useSyncExternalStore } from "react";

/** A large part of the page that is fetched when something first needs it. */
export class LoadedPart<Module> {
  readonly #load: () => Promise<Module>;
  readonly #listeners = new Set<() => void>();
  #isFetching = false;
  #module: Module | undefined;

  constructor(load: () => Promise<Module>) {
    this.#load = load;
  }

  readonly get = (): Module | undefined => this.#module;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  };

  /** Can be called again and again; it never fails. */
  async fetch(): Promise<void> {
    if (this.#isFetching || this.#module) return;
    this.#isFetching = true;
    try {
      this.#module = await this.#load();
      for (const listener of this.#listeners) listener();
    } catch {
      // Whoever needs it next asks anew.
    } finally {
      this.#isFetching = false;
    }
  }
}

/** The part as soon as it is there; whoever uses it is drawn again then. */
export function useLoadedPart<Module>(part: LoadedPart<Module>): Module | undefined {
  useEffect(() => void part.fetch(), [part]);
  return useSyncExternalStore(part.subscribe, part.get);
}
