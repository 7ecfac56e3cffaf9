import { randomUUID } from "node:crypto";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import type { Views, WebView } from "@zundra/shell/views";
import type { Clock } from "@zundra/system/clock";

/** A view with a profile of its own, which ends with it. */
export interface MadeView {
  view: WebView;
  profile: string;
}

interface MadeViewsOptions {
  views: () => Views;
  background: () => string;
  clock: Clock;
}

/** So long a view waits to be used, in milliseconds. */
const spareTime = 5 * 60 * 1000;

/**
 * Views for pages that agents made. The browser takes a while for each, so after the first one another stands ready:
 * whoever turns from page to page doesn't wait for it.
 */
export class MadeViews {
  readonly #options: MadeViewsOptions;
  readonly #ready = new Map<ShellWindow, { made: Promise<MadeView>; cancelDrop: () => void }>();

  constructor(options: MadeViewsOptions) {
    this.#options = options;
  }

  async take(window: ShellWindow): Promise<MadeView> {
    const ready = this.#ready.get(window);
    this.#ready.delete(window);
    ready?.cancelDrop();
    const made = await ready?.made.catch(() => undefined);
    if (!made || made.view.destroyed) return this.#create(window);
    made.view.background = this.#options.background();
    return made;
  }

  prepareNext(window: ShellWindow): void {
    if (this.#ready.has(window)) return;
    const made = this.#create(window);
    // Whoever needs it then tries again.
    made.catch(() => {});
    const cancelDrop = this.#options.clock.after(spareTime, () => this.drop(window));
    this.#ready.set(window, { made, cancelDrop });
  }

  drop(window: ShellWindow): void {
    const ready = this.#ready.get(window);
    this.#ready.delete(window);
    ready?.cancelDrop();
    ready?.made.then(({ view }) => view.close()).catch(() => {});
  }

  stop(): void {
    for (const window of Array.from(this.#ready.keys())) this.drop(window);
  }

  async #create(window: ShellWindow): Promise<MadeView> {
    const { views, background } = this.#options;
    const profile = `made-${randomUUID()}`;
    const options = { profile, background: background(), leavesNothing: true };
    return { profile, view: await views().create(window, options) };
  }
}
