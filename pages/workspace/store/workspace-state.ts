import type { WorkspaceSnapshot } from "./snapshot.ts";

/** The fields that change. One without a value is cleared. */
export type SnapshotPatch = Partial<WorkspaceSnapshot>;

/** What a family of the store adds to every change, whoever makes it. */
export interface CommitRule {
  /** What follows for other fields, before anybody sees the next snapshot. */
  settle?(
    next: WorkspaceSnapshot,
    before: WorkspaceSnapshot,
    patch: SnapshotPatch,
  ): SnapshotPatch | undefined;
  /**
   * Acts on a change that has been made, before the components hear of it. What it commits itself
   * follows as the next change, when every rule has seen this one.
   */
  act?(now: WorkspaceSnapshot, before: WorkspaceSnapshot): void;
}

/** The snapshot that is in force, and the one way to the next. */
export class WorkspaceState {
  #snapshot: WorkspaceSnapshot;
  readonly #listeners = new Set<() => void>();
  readonly #rules: CommitRule[] = [];
  readonly #patches: SnapshotPatch[] = [];
  #isFollowingRules = false;
  #isClosed = false;

  constructor(first: WorkspaceSnapshot) {
    this.#snapshot = first;
  }

  readonly getSnapshot = (): WorkspaceSnapshot => this.#snapshot;

  /** Calls the listener after every commit until the returned function is called. */
  readonly subscribe = (listener: () => void): (() => void) => {
    const own = () => listener();
    this.#listeners.add(own);
    return () => void this.#listeners.delete(own);
  };

  /** Rules are followed in the order in which they were added. */
  addRule(rule: CommitRule): void {
    this.#rules.push(rule);
  }

  readonly commit = (patch: SnapshotPatch): void => {
    if (this.#isClosed) return;
    this.#patches.push(patch);
    if (this.#isFollowingRules) return;
    for (let next = this.#patches.shift(); next; next = this.#patches.shift()) {
      this.#change(next);
      // Who comes while the others are called has seen the newest snapshot already.
      const listeners = [...this.#listeners];
      for (const listener of listeners) listener();
    }
  };

  #change(patch: SnapshotPatch): void {
    this.#isFollowingRules = true;
    try {
      const before = this.#snapshot;
      let next = { ...before, ...patch };
      for (const rule of this.#rules) next = { ...next, ...rule.settle?.(next, before, patch) };
      this.#snapshot = next;
      for (const rule of this.#rules) rule.act?.(next, before);
    } finally {
      this.#isFollowingRules = false;
    }
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Keeps the last snapshot for good. */
  close(): void {
    this.#isClosed = true;
    this.#patches.length = 0;
    this.#listeners.clear();
  }
}
