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
  /** Acts on a change that has been made, before the components hear of it. */
  act?(now: WorkspaceSnapshot, before: WorkspaceSnapshot): void;
}

/** The snapshot that is in force, and the one way to the next. */
export class WorkspaceState {
  #snapshot: WorkspaceSnapshot;
  #listeners: readonly (() => void)[] = [];
  readonly #rules: CommitRule[] = [];
  #isClosed = false;

  constructor(first: WorkspaceSnapshot) {
    this.#snapshot = first;
  }

  readonly getSnapshot = (): WorkspaceSnapshot => this.#snapshot;

  /** Calls the listener after every commit until the returned function is called. */
  readonly subscribe = (listener: () => void): (() => void) => {
    const own = () => listener();
    this.#listeners = [...this.#listeners, own];
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== own);
    };
  };

  /** Rules are followed in the order in which they were added. */
  addRule(rule: CommitRule): void {
    this.#rules.push(rule);
  }

  readonly commit = (patch: SnapshotPatch): void => {
    if (this.#isClosed) return;
    const before = this.#snapshot;
    let next = { ...before, ...patch };
    for (const rule of this.#rules) next = { ...next, ...rule.settle?.(next, before, patch) };
    this.#snapshot = next;
    for (const rule of this.#rules) rule.act?.(next, before);
    for (const listener of this.#listeners) listener();
  };

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Keeps the last snapshot for good. */
  close(): void {
    this.#isClosed = true;
    this.#listeners = [];
  }
}
