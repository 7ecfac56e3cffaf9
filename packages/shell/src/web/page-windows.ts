import type { HostWindow } from "../host/host-window.ts";
import type { WindowQuestion } from "../in-page/host/messages.ts";
import type { WindowRequest } from "../views.ts";
import type { FramePage } from "./web-page.ts";

/** How long after a click or key a page may open windows, in milliseconds. */
const activeTime = 1000;

/** A window that a page wants, and may have. */
export interface WantedPopup {
  question: number;
  size: { width: number; height: number };
  /** Its page, if it is there already. */
  targetId: string | undefined;
}

interface Options {
  host: HostWindow;
  /** Whoever has the page decides whether it gets the window. */
  ask: (request: WindowRequest) => void;
  open: (popup: WantedPopup) => Promise<FramePage>;
  opened: (page: FramePage) => void;
}

/** The windows that a page opens. */
export class PageWindows {
  readonly #options: Options;
  readonly popups = new Set<FramePage>();
  /** Pages that this one has opened, until it asks whether they may have a window. */
  #arriving: string[] = [];
  #lastClick = -Infinity;
  #lastDriven = -Infinity;
  #isEnded = false;

  constructor(options: Options) {
    this.#options = options;
  }

  /** The user's hand is on the page, or that of somebody who works in it from outside. */
  clicked(by: "user" | "protocol"): void {
    if (by === "user") this.#lastClick = performance.now();
    else this.#lastDriven = performance.now();
  }

  /** Nobody has clicked in it. */
  documentCame(): void {
    this.#lastClick = -Infinity;
    this.#lastDriven = -Infinity;
  }

  /** Whether the user has just clicked or pressed a key. One click opens one window. */
  useClick(): boolean {
    const clicked = performance.now() - this.#lastClick < activeTime;
    this.#lastClick = -Infinity;
    return clicked;
  }

  pageCame(targetId: string): void {
    this.#arriving.push(targetId);
  }

  pageWent(targetId: string): void {
    this.#arriving = this.#arriving.filter((id) => id !== targetId);
  }

  ask({ question, address, disposition, width, height }: WindowQuestion): void {
    const { host, ask } = this.#options;
    const targetId = this.#arriving.shift();
    const driven = performance.now() - this.#lastDriven < activeTime;
    this.#lastDriven = -Infinity;
    let isAnswered = false;
    const answer: WindowRequest["answer"] = (answer) => {
      if (isAnswered) return;
      isAnswered = true;
      if (answer === "deny") host.tell("answer", question, false);
      else void this.#open({ question, size: answer.popup, targetId });
    };
    ask({
      address,
      features: width > 0 && height > 0 ? `width=${width},height=${height}` : "",
      background: disposition === "new_background_tab",
      clicked: this.useClick(),
      driven,
      answer,
    });
    answer("deny");
  }

  end(): void {
    this.#isEnded = true;
    for (const popup of this.popups) popup.close();
  }

  async #open(popup: WantedPopup): Promise<void> {
    const { host, open, opened } = this.#options;
    try {
      const page = await open(popup);
      this.popups.add(page);
      page.on("destroyed", () => this.popups.delete(page));
      if (this.#isEnded) page.close();
      else opened(page);
    } catch {
      // The page has gone, or no longer wants it.
      host.tell("answer", popup.question, false);
    }
  }
}
