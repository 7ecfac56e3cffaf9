interface LoadRequest {
  /** The higher, the sooner; with 0 it waits for nothing any more. */
  priority: number;
  /** The user asked for it, so that it waits for nobody. */
  eager?: boolean;
  onGrant: () => void;
}

/** Lets a few players load at a time: those that one sees first. */
export class EmbedLoadScheduler {
  readonly #limit: number;
  readonly #active = new Set<object>();
  /** In the order in which they came; the newest of equals goes first. */
  readonly #pending = new Map<object, LoadRequest>();

  constructor(limit = 4) {
    this.#limit = Math.max(1, limit);
  }

  get pendingCount(): number {
    return this.#pending.size;
  }

  /** Whether it may load now; otherwise it is told later. */
  request(key: object, request: LoadRequest): boolean {
    if (this.#active.has(key)) return true;
    this.#pending.delete(key);
    if (request.eager || this.#active.size < this.#limit) {
      if (!request.eager) this.#active.add(key);
      request.onGrant();
      return true;
    }
    this.#pending.set(key, request);
    return false;
  }

  updatePriority(key: object, priority: number): void {
    const request = this.#pending.get(key);
    if (!request || request.priority === priority) return;
    this.#pending.delete(key);
    if (priority > 0) this.#pending.set(key, { ...request, priority });
  }

  complete(key: object): void {
    this.#pending.delete(key);
    if (this.#active.delete(key)) this.#drain();
  }

  clear(): void {
    this.#active.clear();
    this.#pending.clear();
  }

  #drain(): void {
    while (this.#active.size < this.#limit && this.#pending.size > 0) {
      const waiting = [...this.#pending];
      const [key, request] = waiting.reduce((best, next) =>
        next[1].priority >= best[1].priority ? next : best,
      );
      this.#pending.delete(key);
      this.#active.add(key);
      request.onGrant();
    }
  }
}
