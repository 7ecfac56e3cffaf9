interface Stored<Value> {
  value: Value;
  expiry: number;
  cost: number;
}

/** Holds the place of a value that is being loaded. */
interface Loading<Value> {
  load: Promise<Value>;
  cost: number;
}

type Entry<Value> = Stored<Value> | Loading<Value>;

interface CacheOptions<Value> {
  /** The most entries. */
  limit: number;
  /** The most that all entries may cost together, in about as many bytes. */
  budget: number;
  weigh: (value: Value) => number;
  now?: () => number;
}

/**
 * Values that are costly to get, as many as their budget allows: what wasn't used for longest goes
 * first, and however many ask for a value at a time, it is loaded once.
 */
export class ResourceCache<Value> {
  readonly #options: CacheOptions<Value>;
  readonly #now: () => number;
  /** The least recently used first. */
  readonly #entries = new Map<string, Entry<Value>>();
  #cost = 0;
  #generation = 0;

  constructor(options: CacheOptions<Value>) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  /** The value, unless it is missing, too old or still loading. */
  peek(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry || "load" in entry) return undefined;
    this.delete(key);
    if (entry.expiry <= this.#now()) return undefined;
    this.#store(key, entry);
    return entry.value;
  }

  set(key: string, value: Value, lifetime: number): void {
    this.delete(key);
    const cost = Math.max(0, this.#options.weigh(value)) + keyCost(key);
    if (cost > this.#options.budget) return;
    this.#store(key, { value, expiry: this.#now() + lifetime, cost });
    this.trim();
  }

  /** The value, loaded if need be. */
  read(key: string, load: () => Value | Promise<Value>, lifetime: number): Promise<Value> {
    const entry = this.#entries.get(key);
    if (entry && "load" in entry) return entry.load;
    this.delete(key);
    if (entry && entry.expiry > this.#now()) {
      this.#store(key, entry);
      return Promise.resolve(entry.value);
    }
    const pending: Loading<Value> = { load: this.#load(load), cost: keyCost(key) };
    this.#store(key, pending);
    this.trim();
    const isCurrent = () => this.#entries.get(key) === pending;
    pending.load.then(
      (value) => isCurrent() && this.set(key, value, lifetime),
      () => isCurrent() && this.delete(key),
    );
    return pending.load;
  }

  /** Starts a little later, so that a cache that is cleared at once loads nothing for nobody. */
  async #load(load: () => Value | Promise<Value>): Promise<Value> {
    const generation = this.#generation;
    await Promise.resolve();
    if (generation !== this.#generation) throw new Error("Resource cache scope changed.");
    return load();
  }

  delete(key: string): void {
    this.#cost -= this.#entries.get(key)?.cost ?? 0;
    this.#entries.delete(key);
  }

  clear(): void {
    this.#generation += 1;
    this.#entries.clear();
    this.#cost = 0;
  }

  /** Lets go of what is too much, loads under way included. */
  trim(): void {
    for (const key of this.#entries.keys()) {
      if (this.#entries.size <= this.#options.limit && this.#cost <= this.#options.budget) return;
      this.delete(key);
    }
  }

  #store(key: string, entry: Entry<Value>): void {
    this.#entries.set(key, entry);
    this.#cost += entry.cost;
  }
}

/** Two bytes for each character. */
const keyCost = (key: string) => 2 * key.length;
