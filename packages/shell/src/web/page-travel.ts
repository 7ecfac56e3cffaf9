import { setTimeout as sleep } from "node:timers/promises";
import type { ProtocolEvent, Session } from "../browser/connection.ts";
import { cancellableEvent } from "../listeners.ts";
import type { WebPageEvents } from "../views.ts";

interface Options {
  session: Session;
  mainFrame: string;
  emit: <Name extends keyof WebPageEvents>(name: Name, event: WebPageEvents[Name]) => void;
  /** Another document is there. */
  arrived: (address: string) => void;
  /** Nothing is loaded any more. */
  settled: () => void;
}

interface NavigatedFrame {
  id: string;
  url: string;
  urlFragment?: string;
  unreachableUrl?: string;
}

/** A page that doesn't answer for so long, in milliseconds, has its scripts ended when its user wants another. */
const stuckTime = 1000;

/** Scripts that don't end within so many milliseconds take the page with them. */
const endTime = 3000;

/** Where a page is, and how it comes from one document to the next. */
export class PageTravel {
  readonly #options: Options;
  /** Where the page must not go, since somebody minds. */
  #forbidden: string | undefined;
  /** Nothing but the empty page was there yet. */
  #isFirst = true;
  /** The first page is on its way. */
  #isNew = true;
  /** Its process has ended, and no other document has come. */
  #isGone = false;
  address = "";
  loading = false;
  canGoBack = false;
  canGoForward = false;

  constructor(options: Options) {
    this.#options = options;
  }

  /** The page may have come somewhere before we heard anything of it. */
  async begin(): Promise<void> {
    const { session, mainFrame } = this.#options;
    const { frameTree } = await session.send<{ frameTree: { frame: NavigatedFrame } }>(
      "Page.getFrameTree",
    );
    if (this.#isFirst) this.#arrived({ ...frameTree.frame, id: mainFrame });
  }

  /** Whether the main frame may load the document. The request for it waits for the answer. */
  mayLoad(address: string, isRedirect: boolean): boolean {
    if (isRedirect) {
      const event = Object.assign(cancellableEvent(), { address });
      this.#options.emit("redirect", event);
      return !event.defaultPrevented;
    }
    const isForbidden = this.#forbidden === address;
    this.#forbidden = undefined;
    return !isForbidden;
  }

  /** Where a script runs without end, no other document would come in the place of its own. */
  async endIfStuck(): Promise<void> {
    if (this.#isFirst || this.#isGone) return;
    const { session } = this.#options;
    const answer = session.send("Runtime.evaluate", { expression: "0" }).then(
      () => true,
      () => true,
    );
    const within = (time: number) => Promise.race([answer, sleep(time, false, { ref: false })]);
    if (await within(stuckTime)) return;
    session.tell("Runtime.terminateExecution");
    if (await within(endTime)) return;
    session.tell("Page.crash");
    await within(endTime);
  }

  read({ method, params }: ProtocolEvent): void {
    const { emit } = this.#options;
    const isMainFrame = params.frameId === this.#options.mainFrame;
    switch (method) {
      case "Page.frameStartedNavigating":
        this.#leaves(String(params.url), params.navigationType === "sameDocument", isMainFrame);
        break;
      case "Page.frameNavigated":
        this.#arrived(params.frame as NavigatedFrame);
        break;
      case "Page.navigatedWithinDocument":
        if (!isMainFrame) break;
        this.address = String(params.url);
        emit("committed", { address: this.address, withinDocument: true });
        void this.#readHistory();
        break;
      case "Page.domContentEventFired":
        void this.#readHistory();
        if (!this.#isFirst) emit("dom-ready", undefined);
        break;
      case "Page.loadEventFired":
        if (!this.#isFirst) emit("loaded", undefined);
        break;
      case "Page.frameStartedLoading":
      case "Page.frameStoppedLoading":
        if (isMainFrame && !this.#isFirst) void this.#followLoading(method);
        break;
      case "Inspector.targetCrashed":
        this.#isGone = true;
        this.#load(false);
        break;
    }
  }

  #leaves(address: string, withinDocument: boolean, mainFrame: boolean): void {
    if (address === "about:blank" && this.#isFirst) return;
    const event = Object.assign(cancellableEvent(), { address, withinDocument, mainFrame });
    this.#options.emit("navigating", event);
    if (!mainFrame || withinDocument) return;
    this.#forbidden = event.defaultPrevented ? address : undefined;
    if (!event.defaultPrevented && this.#isFirst) this.#load(true);
  }

  #arrived({ id, url, urlFragment = "", unreachableUrl }: NavigatedFrame): void {
    if (id !== this.#options.mainFrame) return;
    if (this.#isFirst && url === "about:blank") return;
    this.#isFirst = false;
    this.#isGone = false;
    this.address = unreachableUrl ?? url + urlFragment;
    this.#options.arrived(this.address);
    if (unreachableUrl === undefined) {
      this.#options.emit("committed", { address: this.address, withinDocument: false });
    }
    void this.#readHistory();
  }

  /** Whoever hears that a page is there wants to know where its user can go. */
  async #followLoading(method: string): Promise<void> {
    if (method === "Page.frameStoppedLoading") {
      // The empty page that the frame began with is nowhere to go back to.
      if (this.#isNew) this.#options.session.tell("Page.resetNavigationHistory");
      this.#isNew = false;
      await this.#readHistory();
      this.#options.settled();
    }
    this.#load(method === "Page.frameStartedLoading");
  }

  #load(loading: boolean): void {
    if (this.loading === loading) return;
    this.loading = loading;
    this.#options.emit("loading", { loading });
  }

  async #readHistory(): Promise<void> {
    const history = await this.#options.session
      .send<{ currentIndex: number; entries: unknown[] }>("Page.getNavigationHistory")
      .catch(() => undefined);
    if (!history || this.#isNew) return;
    const back = history.currentIndex > 0;
    const forward = history.currentIndex < history.entries.length - 1;
    if (back === this.canGoBack && forward === this.canGoForward) return;
    this.canGoBack = back;
    this.canGoForward = forward;
    this.#options.emit("history", undefined);
  }
}
