import type { PageContents } from "@zundra/shell/desktop-shell";
import type { Clock } from "@zundra/system/clock";
import { inBackground } from "../in-background.ts";
import type { PageLoader } from "./page-loader.ts";

/** How long a loaded page may stay without telling that it is drawn. */
const blankCheckMs = 3500;
/** Attempts are counted together for so long. */
const runMs = 30_000;
const cancelledLoad = -3;

/** True also for a start-up or sign-in screen, which takes its time. */
const hasContent = `Boolean(document.getElementById("root")?.firstElementChild)`;

interface Cause {
  /** Attempts within one run. */
  limit: number;
  /** Before the first attempt; twice as long before the second, and so on. */
  pauseMs: number;
}

const blankPage: Cause = { limit: 3, pauseMs: 800 };
const failedLoad: Cause = { limit: 6, pauseMs: 450 };
const crash: Cause = { limit: 3, pauseMs: 400 };

export interface PageRecoveryOptions {
  contents: PageContents;
  loader: PageLoader;
  clock: Clock;
  isQuitting: () => boolean;
}

/** Brings the page of one window back when it crashes, can't be loaded or stays blank. */
export class PageRecovery {
  readonly #options: PageRecoveryOptions;
  #isMounted = false;
  /** A check or an attempt is ahead, never both. */
  #cancelNext = () => {};
  #run: { attempts: number; since: number } | undefined;

  constructor(options: PageRecoveryOptions) {
    this.#options = options;
    const { contents, loader } = options;
    contents.onLoadStarted(() => this.#leave());
    contents.onLoadFinished(() => {
      loader.loaded();
      if (!this.#isMounted) this.#next(blankCheckMs, () => inBackground(this.#checkBlank()));
    });
    contents.onLoadFailed(({ mainFrame, code }) => {
      if (mainFrame && code !== cancelledLoad) this.#recover(failedLoad, () => loader.load());
    });
    contents.onGone((reason) => {
      // The end of the program takes its pages along.
      if (reason === "clean-exit" || this.#isOver()) return;
      this.#leave();
      if (reason === "browser-crashed" && loader.isOnTrial) loader.load();
      else if (loader.isOnTrial) inBackground(loader.crashed());
      else this.#recover(crash, () => contents.reload({ bypassCache: true }));
    });
  }

  /** The page is drawn. */
  pageReady(): void {
    this.#isMounted = true;
    this.#run = undefined;
    this.#cancelNext();
  }

  stop(): void {
    this.#cancelNext();
  }

  #isOver(): boolean {
    return this.#options.isQuitting() || this.#options.contents.isDestroyed();
  }

  #leave(): void {
    this.#isMounted = false;
    this.#cancelNext();
  }

  #next(ms: number, action: () => void): void {
    this.#cancelNext();
    this.#cancelNext = this.#options.clock.after(ms, () => {
      if (!this.#isMounted && !this.#isOver()) action();
    });
  }

  async #checkBlank(): Promise<void> {
    const { contents, loader } = this.#options;
    // A page that can't be asked is on its way elsewhere.
    const isDrawn = await contents.evaluate(hasContent).catch(() => true);
    if (!isDrawn && !this.#isMounted) this.#recover(blankPage, () => loader.load());
  }

  #recover({ limit, pauseMs }: Cause, action: () => void): void {
    const { clock, loader } = this.#options;
    if (this.#isOver() || loader.isOnTrial) return;
    const now = clock.now();
    const run =
      this.#run && now - this.#run.since < runMs ? this.#run : { attempts: 0, since: now };
    if (run.attempts >= limit) return;
    run.attempts += 1;
    this.#run = run;
    this.#next(pauseMs * run.attempts, action);
  }
}
