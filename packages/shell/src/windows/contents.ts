import type {
  CancellableEvent,
  Caller,
  ContextMenuRequest,
  FrameFailure,
  NamedFrame,
  PageContents,
  ShellWindow,
} from "../desktop-shell.ts";
import type { FromPage, Outcome, PackedValues } from "../in-page/messages.ts";
import type { KeyPress } from "../in-page/overlay/menu-keys.ts";
import { cancellableEvent, Listeners } from "../listeners.ts";
import type { LayerLine } from "../layer-line.ts";
import type { ShellPageCalls } from "../page-calls.ts";
import { PageEvent } from "../page-event.ts";
import type { Page, PageMessage, PageObserver } from "../page/page.ts";
import type { PageFiles } from "../page/page-files.ts";
import { PageLoad } from "../page/page-load.ts";

type Leaving = CancellableEvent & { address: string };
type Call = Extract<FromPage, { kind: "call" }>;

/** What all pages share. */
export interface ContentsServices {
  files: PageFiles;
  calls: Pick<ShellPageCalls, "call" | "callBlocking" | "post">;
  layer: Pick<LayerLine, "receive" | "left">;
  /** Keys that were pressed in a frame of the window's page. */
  useKeys: (window: ShellWindow, press: KeyPress) => void;
}

interface Options extends ContentsServices {
  id: number;
  window: ShellWindow;
  focusChanged(focused: boolean): void;
  /** Whether the user may close the window. */
  closeRequested(): boolean;
}

/** The page of one window. It outlives the browser's page, which a crash may take away. */
export class WindowContents implements PageContents, PageObserver {
  readonly id: number;
  readonly window: ShellWindow;
  readonly load = new PageLoad();
  readonly #options: Options;
  #page: Page | undefined;
  #backgroundColor = "";
  #destroyed = false;

  readonly #willNavigate = new Listeners<[Leaving]>();
  readonly #windowRequested = new Listeners<[string, NamedFrame?]>();
  readonly #frameFailed = new Listeners<[FrameFailure]>();
  readonly #contextMenu = new Listeners<[ContextMenuRequest]>();
  readonly #frameEscape = new Listeners();
  readonly #ended = new Listeners();
  readonly onLoadStarted = this.load.onStarted;
  readonly onLoadFinished = this.load.onFinished;
  readonly onLoadFailed = this.load.onFailed;
  readonly onGone = this.load.onGone;
  readonly onWillNavigate = this.#willNavigate.add;
  readonly onWindowRequested = this.#windowRequested.add;
  readonly onFrameFailed = this.#frameFailed.add;
  readonly onContextMenu = this.#contextMenu.add;
  readonly onFrameEscape = this.#frameEscape.add;
  readonly onDestroyed = this.#ended.add;

  constructor(options: Options) {
    this.#options = options;
    this.id = options.id;
    this.window = options.window;
  }

  get backgroundColor(): string {
    return this.#backgroundColor;
  }

  get page(): Page | undefined {
    return this.#page;
  }

  /** A window of the browser shows the contents from now on. */
  attach(page: Page): void {
    this.#page = page;
    this.#paintBackground();
  }

  /** The browser's page is gone, and perhaps the browser with it. */
  detach(): void {
    this.#page?.end();
    this.#page = undefined;
    this.left();
  }

  destroyed(): void {
    this.#destroyed = true;
    this.#ended.emit();
  }

  loadFile(path: string, query?: Record<string, string>): Promise<void> {
    return this.loadAddress(this.#options.files.addressOf(path, query));
  }

  async loadAddress(address: string): Promise<void> {
    const page = this.#page;
    if (!page) {
      this.load.wanted = address;
      throw new Error("The window has no page at the moment.");
    }
    const loaded = this.nextLoad();
    // The browser would only scroll there.
    if (this.load.settled && address.includes("#") && address === page.address) this.reload();
    else await page.load(address);
    return loaded;
  }

  /** Resolves when the page that comes next has loaded. */
  nextLoad(): Promise<void> {
    return this.load.next(this.onDestroyed);
  }

  currentFile(): string | undefined {
    return this.#options.files.fileOf(this.currentAddress());
  }

  currentAddress(): string {
    return this.#page?.address ?? this.load.wanted;
  }

  isLoading(): boolean {
    return this.load.loading;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  reload({ bypassCache = false } = {}): void {
    if (this.load.crashed) void this.loadAddress(this.load.wanted).catch(() => {});
    else this.#page?.reload({ ignoreCache: bypassCache });
  }

  send(channel: string, ...payload: readonly unknown[]): void {
    this.sendEvent(new PageEvent(channel, payload));
  }

  sendEvent(event: PageEvent): void {
    this.#page?.line.event(event);
  }

  async evaluate(expression: string): Promise<unknown> {
    if (!this.#page) throw new Error("The window has no page at the moment.");
    return this.#page.evaluate(expression);
  }

  async readBlob(address: string, maximumBytes: number): Promise<Uint8Array> {
    if (!this.#page) throw new Error("The window has no page at the moment.");
    return this.#page.readBlob(address, maximumBytes);
  }

  paste(): void {
    // A page that went away meanwhile has no field left.
    this.#page?.edit("paste").catch(() => {});
  }

  /** Such as "#2b2d31". */
  setBackgroundColor(color: string): void {
    this.#backgroundColor = color;
    this.#paintBackground();
  }

  message(message: PageMessage, mainFrame: boolean): void {
    switch (message.kind) {
      case "context-menu":
        this.#contextMenu.emit(message.request);
        break;
      case "window-requested":
        this.#windowRequested.emit(message.address, message.frame);
        break;
      case "frame-failed":
        this.#frameFailed.emit(message.failure);
        break;
      case "escape":
        this.#frameEscape.emit();
        break;
      case "keys":
        this.#options.useKeys(this.window, message.press);
        break;
      case "leaving":
        this.#leave(message.address);
        break;
      case "call":
        void this.#answer(message, this.#caller(mainFrame));
        break;
      case "post":
        this.#options.calls.post(this.#caller(mainFrame), message.channel, message.args);
        break;
      default:
        this.#options.layer.receive(message, this.window);
    }
  }

  blockingCall(channel: string, args: PackedValues): Promise<Outcome> {
    return this.#options.calls.callBlocking(this.#caller(true), channel, args);
  }

  left(): void {
    this.#options.layer.left(this.window);
  }

  heldBack(address: string): void {
    const event = Object.assign(cancellableEvent(), { address });
    event.preventDefault();
    this.#willNavigate.emit(event);
  }

  focusChanged(focused: boolean): void {
    this.#options.focusChanged(focused);
  }

  closeRequested(): boolean {
    return this.#options.closeRequested();
  }

  #paintBackground(): void {
    const digits = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(this.#backgroundColor)?.slice(1);
    if (!digits) return;
    const [r, g, b] = digits.map((pair) => Number.parseInt(pair, 16));
    this.#page?.session.tell("Emulation.setDefaultBackgroundColorOverride", {
      color: { r, g, b, a: 1 },
    });
  }

  #caller(mainFrame: boolean): Caller {
    const file = this.currentFile();
    return { contents: this, mainFrame, address: this.currentAddress(), ...(file && { file }) };
  }

  async #answer({ id, channel, args }: Call, caller: Caller): Promise<void> {
    const page = this.#page;
    const document = page?.document;
    const outcome = await this.#options.calls.call(caller, channel, args);
    // The window may be closed by now, or show another page, which has calls with the same numbers.
    if (!page || page !== this.#page || page.document !== document) return;
    try {
      page.line.answer(id, outcome);
    } catch (error) {
      // What the handler gave can't be written as JSON.
      page.line.answer(id, { error: String(error) });
    }
  }

  /** The page was held back from leaving until it is known whether it may. */
  #leave(address: string): void {
    const event = Object.assign(cancellableEvent(), { address });
    this.#willNavigate.emit(event);
    if (!event.defaultPrevented) void this.loadAddress(address).catch(() => {});
  }
}
