import type { WorkspaceSnapshot } from "./snapshot.ts";

/**
 * Looks at the snapshots for one component, and remembers which fields it has read. Fields are never
 * forgotten: what is computed once and kept has read them only that time.
 */
export class SnapshotReader {
  readonly #getSnapshot: () => WorkspaceSnapshot;
  readonly #fields = new Set<keyof WorkspaceSnapshot>();
  #newest: WorkspaceSnapshot;
  #view: WorkspaceSnapshot;

  constructor(getSnapshot: () => WorkspaceSnapshot) {
    this.#getSnapshot = getSnapshot;
    this.#newest = getSnapshot();
    this.#view = this.#viewOf(this.#newest);
  }

  /** The newest snapshot; the same object until a field changes that was read from it. */
  readonly getView = (): WorkspaceSnapshot => {
    const before = this.#newest;
    const now = this.#getSnapshot();
    this.#newest = now;
    if (now !== before && this.#isReadFieldChanged(now, before)) this.#view = this.#viewOf(now);
    return this.#view;
  };

  #isReadFieldChanged(now: WorkspaceSnapshot, before: WorkspaceSnapshot): boolean {
    for (const field of this.#fields) if (now[field] !== before[field]) return true;
    return false;
  }

  #viewOf(snapshot: WorkspaceSnapshot): WorkspaceSnapshot {
    return new Proxy(snapshot, {
      get: (_snapshot, field: keyof WorkspaceSnapshot) => {
        this.#fields.add(field);
        // A view outlives the changes of fields that nobody had read yet.
        return this.#getSnapshot()[field];
      },
    });
  }
}
