import type { WorkspaceState } from "./workspace-state.ts";

/**
 * Which session the composer is in, and which sessions have work under way. A session is an object
 * without content: work that was begun in one can tell by it whether the composer has moved on.
 */
export class ComposerWork {
  #session: object = {};
  readonly #busy = new Set<object>();

  constructor(state: WorkspaceState) {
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

  /** The composer turns to something else. */
  enter(session: object = {}): void {
    this.#session = session;
  }

  forgetAccount(): void {
    this.#busy.clear();
    this.enter();
  }
}
