import { accountChanged } from "@zundra/protocol/page-api/arguments";
import {
  ACCOUNT_CHANNELS,
  PUBLIC_CHANNELS,
  TRACKED_CHANNELS,
} from "@zundra/protocol/page-api/calls";
import type { Caller } from "@zundra/shell/desktop-shell";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";

/** The page that asks for something. */
export interface PageCaller {
  readonly window: OpenWindow;
  /** The page's file, if it is one of the program's. */
  readonly file: string | undefined;
  /**
   * Fails when another account is signed in than when the page asked, or none. Whoever waited, and
   * then acts for the account, calls it in between.
   */
  readonly checkAccount: (sentence?: string) => void;
}

export interface PageGuardOptions {
  windows: Pick<OpenWindows, "get">;
  isQuitting: () => boolean;
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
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
    const { windows, account } = this.#options;
    const window = mainFrame ? windows.get(contents.id) : undefined;
    if (!window) throw new Error("Unknown application sender.");
    const asking = account();
    const checkAccount = (sentence = accountChanged) => {
      if (asking === undefined || account() !== asking) throw new Error(sentence);
    };
    return { window, file, checkAccount };
  }

  /** Refuses a call that names another account than the one that is signed in. */
  checkNamedAccount(channel: string, [uid]: readonly unknown[]): void {
    if (!ACCOUNT_CHANNELS.has(channel)) return;
    const account = this.#options.account();
    if (account === undefined || uid !== account) throw new Error(accountChanged);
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
