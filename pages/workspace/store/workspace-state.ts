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

/** Calls back once the page draws again; the returned function prevents it. */
export type NextFrame = (callback: () => void) => () => void;

/** In milliseconds. */
const longestFrame = 250;

/** A hidden page draws nothing, and is told all the same; also one that is hidden meanwhile. */
const nextFrame: NextFrame = (callback) => {
  const draws =
    typeof requestAnimationFrame === "function" && document.visibilityState !== "hidden";
  const frame = draws ? requestAnimationFrame(callback) : undefined;
  const timer = setTimeout(callback, draws ? longestFrame : 16);
  return () => {
    if (frame !== undefined) cancelAnimationFrame(frame);
    clearTimeout(timer);
  };
};

/** The snapshot that is in force, and the one way to the next. */
export class WorkspaceState {
  readonly #nextFrame: NextFrame;
  #snapshot: WorkspaceSnapshot;
  readonly #listeners = new Set<() => void>();
  readonly #rules: CommitRule[] = [];
  readonly #patches: SnapshotPatch[] = [];
  #isFollowingRules = false;
  #isInFrame = false;
  #cancelFrame: (() => void) | undefined;
  #isClosed = false;
  #account = {};

  constructor(first: WorkspaceSnapshot, draw = nextFrame) {
    this.#snapshot = first;
    this.#nextFrame = draw;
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
      if (this.#isInFrame) this.#cancelFrame ??= this.#nextFrame(this.#tell);
      else this.#tell();
    }
  };

  /**
   * For what isn't the user's doing and may come often: its commits are in force at once, but the
   * components hear of them together, with the next frame or the next commit of another kind.
   */
  inFrame(change: () => void): void {
    this.#isInFrame = true;
    try {
      change();
    } finally {
      this.#isInFrame = false;
    }
  }

  readonly #tell = (): void => {
    this.#cancelFrame?.();
    this.#cancelFrame = undefined;
    // Who comes while the others are called has seen the newest snapshot already.
    const listeners = [...this.#listeners];
    for (const listener of listeners) listener();
  };

  #change(patch: SnapshotPatch): void {
    this.#isFollowingRules = true;
    try {
      const before = this.#snapshot;
      let next = { ...before, ...patch };
      for (const rule of this.#rules) {
        const more = rule.settle?.(next, before, patch);
        if (more) next = { ...next, ...more };
      }
      this.#snapshot = next;
      for (const rule of this.#rules) rule.act?.(next, before);
    } finally {
      this.#isFollowingRules = false;
    }
  }

  /** Later, the returned function tells whether the page still works for the same account. */
  readonly noteAccount = (): (() => boolean) => {
    const account = this.#account;
    return () => account === this.#account && !this.#isClosed;
  };

  /** Another account comes, or none. */
  changeAccount(): void {
    this.#account = {};
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Keeps the last snapshot for good. */
  close(): void {
    this.#isClosed = true;
    this.#cancelFrame?.();
    this.#patches.length = 0;
    this.#listeners.clear();
  }
}
