export interface MediaAddress {
  address: string;
  /** In bytes. */
  size: number;
}

export interface HeldMedia {
  media: Promise<MediaAddress>;
  /** May be called more than once. */
  release: () => void;
}

interface Entry {
  users: number;
  media: Promise<MediaAddress>;
  loaded?: MediaAddress;
  expiry: number;
}

interface MediaAddressesOptions {
  /** The most that are kept while nobody shows them, and the most bytes of these. */
  limit: number;
  budget: number;
  /** How long a file counts as unchanged, in milliseconds. */
  lifetime: number;
  now?: () => number;
  revoke?: (address: string) => void;
}

/**
 * The addresses of sounds and films, under which the browser keeps whole files. However many places
 * show one, it is loaded once. It is revoked when nobody shows it any more and it needs too much room.
 */
export class MediaAddresses {
  readonly #options: MediaAddressesOptions;
  readonly #now: () => number;
  readonly #revoke: (address: string) => void;
  /** The least recently used first. */
  readonly #entries = new Map<string, Entry>();

  constructor(options: MediaAddressesOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#revoke = options.revoke ?? ((address) => URL.revokeObjectURL(address));
  }

  /** What is here already. Only `hold` makes sure that it stays. */
  peek(key: string): MediaAddress | undefined {
    return this.#find(key)?.loaded;
  }

  /** The address holds until it is released. */
  hold(key: string, load: () => Promise<MediaAddress>): HeldMedia {
    const entry = this.#find(key) ?? this.#begin(key, load);
    entry.users += 1;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    let isHeld = true;
    const release = () => {
      if (!isHeld) return;
      isHeld = false;
      entry.users -= 1;
      // Whatever shows it next in the same step holds it first.
      queueMicrotask(() => this.#settle(key, entry));
    };
    return { media: entry.media, release };
  }

  /** Forgets all. What is shown yet is revoked when it is released. */
  clear(): void {
    for (const [key, entry] of this.#entries) this.#forget(key, entry);
  }

  #find(key: string): Entry | undefined {
    const entry = this.#entries.get(key);
    if (!entry || entry.users > 0 || entry.expiry > this.#now()) return entry;
    this.#forget(key, entry);
    return undefined;
  }

  #begin(key: string, load: () => Promise<MediaAddress>): Entry {
    const entry: Entry = { users: 0, media: load(), expiry: Infinity };
    const keep = (loaded: MediaAddress) => {
      entry.loaded = loaded;
      entry.expiry = this.#now() + this.#options.lifetime;
      this.#settle(key, entry);
    };
    entry.media.then(keep, () => this.#forget(key, entry));
    return entry;
  }

  #settle(key: string, entry: Entry): void {
    if (this.#entries.get(key) === entry) this.#trim();
    else this.#end(entry);
  }

  #trim(): void {
    const { limit, budget } = this.#options;
    let [count, size] = [0, 0];
    for (const [key, entry] of [...this.#entries].toReversed()) {
      if (entry.users > 0 || !entry.loaded) continue;
      if (count >= limit || size + entry.loaded.size > budget) {
        this.#forget(key, entry);
        continue;
      }
      count += 1;
      size += entry.loaded.size;
    }
  }

  #forget(key: string, entry: Entry): void {
    if (this.#entries.get(key) === entry) this.#entries.delete(key);
    this.#end(entry);
  }

  /** Once it is forgotten. */
  #end(entry: Entry): void {
    if (entry.users > 0 || !entry.loaded) return;
    this.#revoke(entry.loaded.address);
    delete entry.loaded;
  }
}
