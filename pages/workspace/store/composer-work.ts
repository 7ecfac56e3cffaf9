import type { WorkspaceState } from "./workspace-state.ts";

/**
 * Which session the composer is in, and which sessions have work under way. Work that was begun in one
 * can tell by it whether the composer has moved on.
 */
export class ComposerWork {
  readonly #state: WorkspaceState;
  #session: object = {};
  readonly #busy = new Set<object>();

  constructor(state: WorkspaceState) {
    this.#state = state;
    state.addRule({
      settle: (_next, _before, { busy }) => {
        if (busy === true) this.#busy.add(this.#session);
        if (busy === false) this.#busy.delete(this.#session);
        return { busy: this.#busy.has(this.#session) };
      },
    });
  }

  get session(): object {
    return this.#session;
  }

  get isAnySessionBusy(): boolean {
    return this.#busy.size > 0;
  }

  readonly isBusy = (session: object): boolean => this.#busy.has(session);

  /** Keeps a session busy, wherever the composer goes, until the returned function is called. */
  readonly begin = (session: object): (() => void) => {
    this.#busy.add(session);
    this.#state.commit({});
    let isOver = false;
    return () => {
      if (isOver) return;
      isOver = true;
      this.#busy.delete(session);
      this.#state.commit({});
    };
  };

  /** The composer turns to something else. */
  enter(session: object = {}): void {
    this.#session = session;
  }

  forgetAccount(): void {
    this.#busy.clear();
    this.enter();
  }
}
