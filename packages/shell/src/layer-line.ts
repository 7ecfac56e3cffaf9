import type { ShellWindow } from "./desktop-shell.ts";
import type { FromPage, Outcome } from "./in-page/messages.ts";
import { Listeners } from "./listeners.ts";
import type { LayerMessage, LayerRequest, PageLayer } from "./page-layer.ts";
import type { Page } from "./page/page.ts";

interface Question {
  window: ShellWindow;
  settle(outcome: Outcome): void;
}

/** The page of the browser that a window shows, if there is one at the moment. */
type PageOf = (
  window: ShellWindow,
) => { line: Pick<Page["line"], "toLayer">; crashed: boolean } | undefined;

/** The main process's end of the line to the script that draws above the pages. */
export class LayerLine implements PageLayer {
  readonly #messages = new Listeners<[ShellWindow, LayerMessage]>();
  readonly onMessage = this.#messages.add;
  readonly #questions = new Map<number, Question>();
  readonly #pageOf: PageOf;
  #lastId = 0;

  constructor(pageOf: PageOf) {
    this.#pageOf = pageOf;
  }

  reaches(window: ShellWindow): boolean {
    return this.#pageOf(window)?.crashed === false;
  }

  ask(window: ShellWindow, message: LayerRequest): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      const settle = (outcome: Outcome) => {
        this.#questions.delete(id);
        if ("error" in outcome) reject(new Error(outcome.error));
        else resolve(outcome.value);
      };
      this.#questions.set(id, { window, settle });
      const page = this.#pageOf(window);
      if (page && !page.crashed) page.line.toLayer({ id, message });
      else settle({ error: "The window has no page at the moment." });
    });
  }

  tell(window: ShellWindow, message: LayerMessage): void {
    this.#pageOf(window)?.line.toLayer({ message });
  }

  /** The page of the window has gone, and what it was asked with it. */
  left(window: ShellWindow): void {
    for (const question of this.#questions.values()) {
      if (question.window === window) question.settle({ error: "The page has gone." });
    }
  }

  receive(
    message: Extract<FromPage, { kind: "layer" | "layer-answer" }>,
    window: ShellWindow,
  ): void {
    if (message.kind === "layer") this.#messages.emit(window, message.message);
    else this.#questions.get(message.id)?.settle(message.outcome);
  }
}
