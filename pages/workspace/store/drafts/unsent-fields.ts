/**
 * What is typed into fields other than the composer, by the name of the field. It is there again when the field
 * comes back, also after a reload.
 */
export class UnsentFields {
  readonly #values = new Map<string, unknown>();
  /** What the main process hasn't heard yet. */
  readonly #changed = new Set<string>();
  readonly #save: () => void;

  constructor(save: () => void) {
    this.#save = save;
  }

  has(name: string): boolean {
    return this.#values.has(name);
  }

  get(name: string): unknown {
    return this.#values.get(name);
  }

  /** `isSecret`: it stays in the page. */
  set(name: string, value: unknown, isSecret = false): void {
    this.#values.set(name, value);
    if (!isSecret) this.#change(name);
  }

  delete(name: string): void {
    if (this.#values.delete(name)) this.#change(name);
  }

  /** What was read of the saved ones; what the page has already is newer. */
  load(saved: Readonly<Record<string, string>>): void {
    for (const [name, value] of Object.entries(saved)) {
      if (!this.#values.has(name)) this.#values.set(name, JSON.parse(value));
    }
  }

  /** What there is to save; it counts as saved from now on. */
  takeChanges(): Record<string, string | null> | undefined {
    if (this.#changed.size === 0) return undefined;
    const changes = [...this.#changed].map((name) => {
      const value = this.#values.get(name);
      return [name, value === undefined ? null : JSON.stringify(value)] as const;
    });
    this.#changed.clear();
    return Object.fromEntries(changes);
  }

  /** It didn't arrive after all. */
  putBack(changes: Readonly<Record<string, unknown>> = {}): void {
    for (const name of Object.keys(changes)) this.#changed.add(name);
  }

  clear(): void {
    this.#values.clear();
    this.#changed.clear();
  }

  #change(name: string): void {
    this.#changed.add(name);
    this.#save();
  }
}
