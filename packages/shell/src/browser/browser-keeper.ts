import type { BrowserEnd } from "./launch.ts";
import { startWindowBrowser } from "./start-browser.ts";
import type { WindowBrowser, WindowBrowserOptions } from "./window-browser.ts";

interface Hooks {
  /** The browser ended in order, though we did not ask for it: the user quit it. */
  quitByUser(): void;
  crashed(): void;
  /** Another runs in the place of one that crashed. */
  restarted(): void;
  /** No other would start. */
  lost(reason: string): void;
}

/** After as many crashes within a minute it isn't started again. */
const mostCrashes = 3;
const crashPeriod = 60_000;

/** Keeps one browser running from the start of the program to its end. */
export class BrowserKeeper {
  readonly #options: (profileFolder: string) => WindowBrowserOptions;
  readonly #hooks: Hooks;
  #profileFolder: string | undefined;
  #running: Promise<WindowBrowser> | undefined;
  #starting = new AbortController();
  #crashes: number[] = [];
  #last: WindowBrowser | undefined;

  constructor(options: (profileFolder: string) => WindowBrowserOptions, hooks: Hooks) {
    this.#options = options;
    this.#hooks = hooks;
  }

  get version(): string {
    return this.#last?.version ?? "";
  }

  get userAgent(): string {
    return this.#last?.userAgent ?? "";
  }

  async start(profileFolder: string): Promise<void> {
    this.#profileFolder = profileFolder;
    await this.get();
  }

  /** The running browser, or a new one when the last has ended. */
  get(): Promise<WindowBrowser> {
    if (this.#running) return this.#running;
    const running = this.#launch();
    this.#running = running;
    void this.#follow(running);
    return running;
  }

  /** Afterwards `get` starts another. */
  async stop(): Promise<void> {
    const running = this.#running;
    this.#running = undefined;
    this.#starting.abort();
    const browser = await running?.catch(() => undefined);
    await browser?.stop();
  }

  /** To the end of the browser, unless we have ended it. */
  async #follow(running: Promise<WindowBrowser>): Promise<void> {
    const browser = await running.catch(() => undefined);
    const end = await browser?.ended;
    if (this.#running !== running) return;
    this.#running = undefined;
    if (end) this.#endedByItself(end);
  }

  async #launch(): Promise<WindowBrowser> {
    if (this.#profileFolder === undefined) throw new Error("The browser has not been started.");
    this.#starting = new AbortController();
    const { signal } = this.#starting;
    this.#last = await startWindowBrowser(this.#options(this.#profileFolder), signal);
    return this.#last;
  }

  #endedByItself({ orderly, lastWords }: BrowserEnd): void {
    if (orderly) {
      this.#hooks.quitByUser();
      return;
    }
    this.#hooks.crashed();
    const now = Date.now();
    this.#crashes = [...this.#crashes.filter((time) => now - time < crashPeriod), now];
    if (this.#crashes.length > mostCrashes) this.#hooks.lost(lastWords);
    else {
      this.get().then(
        () => this.#hooks.restarted(),
        (error: Error) => this.#hooks.lost(error.message),
      );
    }
  }
}
