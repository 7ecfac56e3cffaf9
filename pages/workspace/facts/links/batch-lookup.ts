/** Page API calls for sources take no more at once. */
const batchSize = 12;
const mostEntries = 256;

/** In milliseconds. A miss is soon tried again. */
const lifetime = { found: 900_000, missed: 5_000 };

interface Entry<Value> {
  promise: Promise<Value | undefined>;
  /** Present while the answer is awaited. */
  resolve?: ((value: Value | undefined) => void) | undefined;
  expires: number;
  value?: Value | undefined;
}

interface LookupOptions<Value> {
  /** Gives what it finds, by key. A failure counts as nothing found. */
  ask: (keys: readonly string[]) => Promise<ReadonlyMap<string, Value>>;
  /** Only keys with the same name here travel together. */
  group?: (key: string) => string;
  now?: () => number;
}

/** Looks things up in small batches, one after the other, and remembers the answers for a while. */
export class BatchLookup<Value> {
  readonly #options: LookupOptions<Value>;
  readonly #now: () => number;
  readonly #entries = new Map<string, Entry<Value>>();
  readonly #listeners = new Map<string, Set<() => void>>();
  #isRunning = false;

  constructor(options: LookupOptions<Value>) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  /** What is known already; also when it is old. */
  peek(key: string): Value | undefined {
    return this.#entries.get(key)?.value;
  }

  /** All that was found and is still fresh. */
  known(): [string, Value][] {
    const now = this.#now();
    return [...this.#entries].flatMap(([key, { value, expires }]) =>
      value !== undefined && expires > now ? [[key, value] as [string, Value]] : [],
    );
  }

  /** With `again`, a miss is asked for at once. */
  read(key: string, again = false): Promise<Value | undefined> {
    const known = this.#entries.get(key);
    const isFresh = known && known.expires > this.#now() && !(again && known.value === undefined);
    if (known && (known.resolve || isFresh)) return known.promise;

    let resolve: Entry<Value>["resolve"];
    const promise = new Promise<Value | undefined>((settle) => {
      resolve = settle;
    });
    this.#entries.delete(key);
    this.#entries.set(key, { promise, resolve, expires: Infinity, value: known?.value });
    queueMicrotask(() => void this.#run());
    return promise;
  }

  set(key: string, value: Value | undefined): void {
    const before = this.#entries.get(key);
    const found = value !== undefined;
    this.#entries.delete(key);
    this.#entries.set(key, {
      promise: Promise.resolve(value),
      expires: this.#now() + (found ? lifetime.found : lifetime.missed),
      value,
    });
    before?.resolve?.(value);
    if (before?.value !== value) for (const tell of this.#listeners.get(key) ?? []) tell();
    this.#trim();
  }

  /** Tells of every other value of the key. */
  subscribe(key: string, listener: () => void): () => void {
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0) this.#listeners.delete(key);
    };
  }

  #nextBatch(): string[] {
    const pending = [...this.#entries].filter(([, { resolve }]) => resolve).map(([key]) => key);
    const { group } = this.#options;
    const [first] = pending;
    const together =
      group && first ? pending.filter((key) => group(key) === group(first)) : pending;
    return together.slice(0, batchSize);
  }

  async #run() {
    if (this.#isRunning) return;
    this.#isRunning = true;
    for (let keys = this.#nextBatch(); keys.length > 0; keys = this.#nextBatch()) {
      const found = await this.#options.ask(keys).catch(() => new Map<string, Value>());
      for (const key of keys) {
        // It may have been learnt elsewhere in the meantime.
        if (this.#entries.get(key)?.resolve) this.set(key, found.get(key));
      }
    }
    this.#isRunning = false;
  }

  #trim() {
    let surplus = this.#entries.size - mostEntries;
    for (const [key, { resolve }] of this.#entries) {
      if (surplus <= 0) return;
      if (resolve || this.#listeners.has(key)) continue;
      this.#entries.delete(key);
      surplus -= 1;
    }
  }
}
