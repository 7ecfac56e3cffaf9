import { PUBLIC_CHANNELS, TRACKED_CHANNELS } from "@zundra/protocol/page-api/calls";
import type { Caller } from "@zundra/shell/desktop-shell";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";

/** The page that asks for something. */
export interface PageCaller {
  readonly window: OpenWindow;
  /** The page's file, if it is one of the program's. */
  readonly file: string | undefined;
}

export interface PageGuardOptions {
  windows: Pick<OpenWindows, "get">;
  isQuitting: () => boolean;
  /** Fails with a sentence for the user while nobody is signed in. */
  requireSignedIn: () => Promise<void>;
}

/** Lets through what a page may ask at the moment, and counts what updates have to wait for. */
export class PageGuard {
  readonly #options: PageGuardOptions;
  #pending = 0;

  constructor(options: PageGuardOptions) {
    this.#options = options;
  }

  get pendingDesktopOperations(): number {
    return this.#pending;
  }

  /** The page behind a call: only the main frame of one of our own windows counts as one. */
  trustedSender({ contents, mainFrame, file }: Caller): PageCaller {
    const window = mainFrame ? this.#options.windows.get(contents.id) : undefined;
    if (!window) throw new Error("Unknown application sender.");
    return { window, file };
  }

  async admit<Result>(
    channel: string,
    caller: Caller,
    answer: (page: PageCaller) => Result | Promise<Result>,
  ): Promise<Result> {
    const page = this.trustedSender(caller);
    if (!PUBLIC_CHANNELS.has(channel)) await this.#checkState();
    if (!TRACKED_CHANNELS.has(channel)) return answer(page);
    this.#pending += 1;
    try {
      return await answer(page);
    } finally {
      this.#pending -= 1;
    }
  }

  async #checkState(): Promise<void> {
    this.#refuseWhileQuitting();
    await this.#options.requireSignedIn();
    this.#refuseWhileQuitting();
  }

  #refuseWhileQuitting(): void {
    if (this.#options.isQuitting()) throw new Error("Zundra is shutting down.");
  }
}
