import type { LoadFailure, Unsubscribe } from "../desktop-shell.ts";
import { Listeners } from "../listeners.ts";
import { codeOf, failed } from "./net-errors.ts";

/** What the browser answers when it's told to load something. */
export interface NavigationAnswer {
  errorText?: string;
  /** Absent where only the part behind "#" changes, and the document stays. */
  loaderId?: string;
}

/**
 * How far the page of one window has come: who leads it where, and whether it's there. A window may
 * get another page of the browser, and keeps this.
 */
export class PageLoad {
  readonly #started = new Listeners();
  readonly #finished = new Listeners();
  readonly #failed = new Listeners<[LoadFailure]>();
  readonly #gone = new Listeners<[string]>();
  readonly onStarted = this.#started.add;
  readonly onFinished = this.#finished.add;
  readonly onFailed = this.#failed.add;
  readonly onGone = this.#gone.add;
  /** What the program asked for last: it's loaded again after a crash. */
  wanted = "";
  /** Questions of ours that the browser has not answered. It tells us why they fail. */
  #asked = 0;
  #loading = false;
  #crashed = false;
  #failureTold = false;
  /** In the place of the page the browser shows why it could not be loaded. */
  #showsError = false;
  /** On the way to another document: the program's own way, or one that something in the page took. */
  #way: { address: string; own: boolean } | undefined;

  get loading(): boolean {
    return this.#loading || this.#asked > 0;
  }

  /** Its process has ended, and no other page has come since. */
  get crashed(): boolean {
    return this.#crashed;
  }

  /** Whether the page at `wanted` is there, and nothing else on its way. */
  get settled(): boolean {
    return !this.loading && !this.#crashed && !this.#showsError;
  }

  ask(address: string): void {
    this.wanted = address;
    this.#asked += 1;
  }

  answered(address: string, { errorText, loaderId }: NavigationAnswer): void {
    this.#asked -= 1;
    // Another one has taken its place, and who waits for it waits for that.
    if (errorText === "net::ERR_ABORTED" && this.#asked > 0) this.#loading = false;
    else if (errorText) this.#fail({ code: codeOf(errorText), address, mainFrame: true });
    // That it leaves for the address that it was on its way to, the browser doesn't tell again.
    else if (loaderId) this.#loading = true;
    else if (!this.#loading) this.#finished.emit();
  }

  /** The browser won't answer: its page is gone. */
  unanswered(): void {
    this.#asked -= 1;
  }

  /** The main frame is on its way to another document. */
  leaving(address: string, isReload: boolean): void {
    const own = isReload || this.#asked > 0;
    this.#way = { address, own };
    if (own) this.#start();
  }

  /**
   * Whether the page may go, since it is asked. Nothing when it isn't on its way anywhere: its window
   * is to be closed.
   */
  mayLeave(): boolean | undefined {
    return this.#way?.own;
  }

  /** Where something else than the program leads the page. It is held back, and the way ends. */
  stay(): string {
    const { address = "" } = this.#way ?? {};
    this.#way = undefined;
    return address;
  }

  /** A document is there, or the reason why there is none. */
  arrived(unreachableAddress: string | undefined): void {
    if (this.#way?.own === false) this.#start();
    this.#way = undefined;
    this.#showsError = unreachableAddress !== undefined;
    if (unreachableAddress && this.#asked === 0 && !this.#failureTold) {
      this.#fail({ code: failed, address: unreachableAddress, mainFrame: true });
    }
  }

  /** A frame of the page could not be loaded. */
  frameFailed(address: string): void {
    this.#failed.emit({ code: failed, address, mainFrame: false });
  }

  loaded(): void {
    if (this.#showsError) return;
    this.#loading = false;
    this.#finished.emit();
  }

  /** The browser stands still, wherever it has come to. */
  stopped(): void {
    this.#way = undefined;
  }

  crash(reason: "crashed" | "browser-crashed" = "crashed"): void {
    this.#way = undefined;
    this.#loading = false;
    this.#crashed = true;
    this.#gone.emit(reason);
  }

  /** A new document runs. */
  revived(): void {
    this.#crashed = false;
  }

  /** Resolves when the page that comes next has loaded. */
  next(onDestroyed: (listener: () => void) => Unsubscribe): Promise<void> {
    const outcome = new Promise<void>((resolve, reject) => {
      const removers: Unsubscribe[] = [];
      const settle = (action: () => void) => () => {
        for (const remove of removers) remove();
        action();
      };
      const fail = (reason: string) => settle(() => reject(new Error(reason)));
      removers.push(
        this.onFinished(settle(resolve)),
        this.onFailed(({ mainFrame, code, address }) => {
          if (mainFrame) fail(`${address} could not be loaded (${code}).`)();
        }),
        this.onGone(fail("The page ended while it was loading.")),
        onDestroyed(fail("The window was closed while its page was loading.")),
      );
    });
    // Whoever asked may have failed by now, and waits no more.
    outcome.catch(() => {});
    return outcome;
  }

  #start(): void {
    this.#loading = true;
    this.#failureTold = false;
    this.#started.emit();
  }

  #fail(failure: LoadFailure): void {
    this.#loading = false;
    this.#failureTold = true;
    this.#failed.emit(failure);
  }
}
