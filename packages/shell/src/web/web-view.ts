import type { FrameMessage } from "../host/host-window.ts";
import type { Cover, ViewOptions, ViewState, WebView } from "../views.ts";
import { PageFind } from "./page-find.ts";
import { FramePage, type PageOptions } from "./web-page.ts";

/** A tab: a page of the web in a place that the program gives it. */
export class FrameView extends FramePage implements WebView {
  readonly #find = new PageFind({
    frames: this.frames,
    found: (found) => this.emit("found", found),
  });
  #zoom = 1;
  #muted = false;
  #audible = false;
  #background: string;
  /** Documents have the background, too, where they say nothing. */
  readonly #isGround: boolean;

  constructor(options: PageOptions, { background, leavesNothing = false }: ViewOptions) {
    super(options);
    this.#background = background;
    this.#isGround = leavesNothing;
    this.#tellBackground();
  }

  get zoom(): number {
    return this.#zoom;
  }

  set zoom(factor: number) {
    this.#zoom = factor;
    const { host, frame } = this.options;
    host.tell("act", frame, { name: "setZoom", value: factor });
  }

  get muted(): boolean {
    return this.#muted;
  }

  set muted(muted: boolean) {
    this.#muted = muted;
    const { host, frame } = this.options;
    host.tell("act", frame, { name: "setAudioMuted", value: muted });
  }

  get audible(): boolean {
    return this.#audible;
  }

  get background(): string {
    return this.#background;
  }

  set background(color: string) {
    this.#background = color;
    this.#tellBackground();
  }

  place(bounds: Cover, state: ViewState, covered: readonly Cover[] = []): void {
    const { host, frame } = this.options;
    host.tell("place", frame, { bounds, state, covered });
    // Keys would go on to a page that nobody sees any more.
    if (state !== "shown") this.leaveKeyboard();
  }

  find(text: string, options?: { backward?: boolean; again?: boolean }): void {
    void this.#find.find(text, options);
  }

  endFind(): void {
    this.#find.end();
  }

  override observe(message: FrameMessage): void {
    if (message.type === "audible") {
      this.#audible = message.audible;
      this.emit("audible", { audible: message.audible });
    } else super.observe(message);
  }

  #tellBackground(): void {
    this.options.host.tell("setBackground", this.options.frame, this.#background);
    if (!this.#isGround) return;
    // Of six digits.
    const [r, g, b] = [1, 3, 5].map((at) =>
      Number.parseInt(this.#background.slice(at, at + 2), 16),
    );
    this.session.tell("Emulation.setDefaultBackgroundColorOverride", { color: { r, g, b } });
  }
}
