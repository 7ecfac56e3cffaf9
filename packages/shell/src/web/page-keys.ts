import type { HostWindow } from "../host/host-window.ts";

/** How long a document may take to be drawn after loading has ended, in milliseconds. */
const drawTime = 1000;

interface Options {
  host: HostWindow;
  /** The page's frame in the host page. */
  frame: number;
  /** Whether the document has the focus. */
  hasFocus: () => Promise<unknown>;
}

/**
 * Whether a page has the user's keys. While one document replaces another they go to the host page: the browser would
 * use them itself until the next one is drawn.
 */
export class PageKeys {
  readonly #options: Options;
  #focused = false;
  /** Why the host page has the keys: the next document is on its way, or isn't drawn yet. */
  #away: "coming" | "undrawn" | undefined;
  #drawLimit: NodeJS.Timeout | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Another document is on its way. */
  async keep(): Promise<void> {
    clearTimeout(this.#drawLimit);
    this.#away = "coming";
    await this.#options.host.call("keepKeys", this.#options.frame).catch(() => {});
  }

  documentCame(): void {
    if (this.#away) this.#away = "undrawn";
  }

  documentDrawn(): void {
    if (this.#away === "undrawn") this.giveBack();
  }

  /** What was on its way is a file, and the document stays. */
  downloadBegan(): void {
    if (this.#away === "coming") this.giveBack();
  }

  /** No document may have come, or an empty one, which is never drawn. */
  loadingEnded(): void {
    clearTimeout(this.#drawLimit);
    this.#drawLimit = setTimeout(() => this.giveBack(), drawTime).unref();
  }

  giveBack(): void {
    clearTimeout(this.#drawLimit);
    if (!this.#away) return;
    this.#away = undefined;
    const { host, frame } = this.#options;
    host.tell("returnKeys", frame);
    void host.keyboard.refresh(frame).then(() => this.check());
  }

  /** A page has the focus, too, while one of its frames has it. */
  async check(): Promise<void> {
    const focused = await this.#options.hasFocus().catch(() => false);
    if (focused === this.#focused || this.#away) return;
    this.#focused = focused === true;
    this.#options.host.keyboard.moved(this.#options.frame, this.#focused);
  }

  end(): void {
    clearTimeout(this.#drawLimit);
    if (this.#focused) this.#options.host.keyboard.moved(this.#options.frame, false);
  }
}
