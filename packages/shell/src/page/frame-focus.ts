import type { Session } from "../browser/connection.ts";

interface Place {
  session: Session;
  /** The number of the frame's script world. */
  contextId: number;
}

/**
 * Gives the focus back to what had it in a frame when the user opened a menu from there. The browser
 * only gives it back to the outermost frame.
 */
export class FrameFocus {
  #place: Place | undefined;
  #returned: Promise<unknown> = Promise.resolve();

  /** Resolves when the last menu has given back the focus. */
  get returned(): Promise<unknown> {
    return this.#returned;
  }

  /** Where the user did what may open a menu; nothing stands for the page itself. */
  menuAskedFrom(place: Place | undefined): void {
    this.#place = place;
  }

  /** The page tells whether the focus is in one of its frames, and not in the next menu by now. */
  menuClosed(page: Session, document: string | undefined): void {
    const place = this.#place;
    // A frame that stands still mustn't hold up what the user does elsewhere.
    this.#returned = Promise.resolve();
    if (!place) return;
    const isInFrame = {
      expression: "document.activeElement?.localName === 'iframe'",
      uniqueContextId: document,
    };
    const giveBack = { expression: "returnFocus()", contextId: place.contextId };
    this.#returned = page
      .send<{ result: { value?: unknown } }>("Runtime.evaluate", isInFrame)
      .then(
        ({ result }) => result.value === true && place.session.send("Runtime.evaluate", giveBack),
      )
      // The frame has gone.
      .catch(() => {});
  }
}
