import type { ShellWindow } from "@zundra/shell/desktop-shell";
import type { Clock } from "@zundra/system/clock";
import { mayNavigate, type PageEntry } from "./page-entry.ts";
import { type PageBundle, type PageBundles, PageLoader } from "./page-loader.ts";
import { PageRecovery } from "./page-recovery.ts";
import { deferWindowPresentation } from "./presentation.ts";

export interface WindowPageOptions {
  window: ShellWindow;
  entry: PageEntry;
  /** Whether the window is for an account's cloud workspace. */
  ofAccount: boolean;
  /** Whether the window fills the screen when it is shown. */
  maximized: boolean;
  bundles: PageBundles | undefined;
  isQuitting: () => boolean;
  clock: Clock;
}

/** The page of one window, from its first load until the window closes. */
export class WindowPage {
  readonly #loader: PageLoader;
  readonly #recovery: PageRecovery;
  readonly #present: () => void;

  constructor(options: WindowPageOptions) {
    const { window, entry } = options;
    const { contents } = window;
    this.#loader = new PageLoader({ ...options, contents });
    this.#recovery = new PageRecovery({ ...options, contents, loader: this.#loader });
    this.#present = deferWindowPresentation(window, options);
    contents.onWillNavigate((event) => {
      if (!mayNavigate(entry, event.address)) event.preventDefault();
    });
    window.on("closed", () => {
      this.#loader.stop();
      this.#recovery.stop();
    });
    this.#loader.load();
  }

  /** The page in `file` is drawn: its window can be seen. */
  ready(file: string | undefined): void {
    this.#recovery.pageReady();
    this.#present();
    this.#loader.ready(file);
  }

  /** Turns to the page of another bundle. */
  open(bundle: PageBundle): void {
    this.#loader.open(bundle);
  }
}
