import type { OpenWindow, OpenWindows } from "../open-windows.ts";

/** Questions of one kind: a newer one of the same window ends the one before, and so does its end. */
export class WindowQueries {
  readonly #running = new Map<OpenWindow, AbortController>();

  constructor(windows: Pick<OpenWindows, "onClosed">) {
    windows.onClosed((window) => this.#end(window));
  }

  async run<Result>(
    window: OpenWindow,
    ask: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    this.#end(window);
    const controller = new AbortController();
    this.#running.set(window, controller);
    try {
      return await ask(controller.signal);
    } finally {
      if (this.#running.get(window) === controller) this.#running.delete(window);
    }
  }

  #end(window: OpenWindow): void {
    this.#running.get(window)?.abort();
    this.#running.delete(window);
  }
}
