import type {
  CancellableEvent,
  Caller,
  ContextMenuRequest,
  LoadFailure,
  PageContents,
  ShellWindow,
  Unsubscribe,
} from "../desktop-shell.ts";
import type { FromPage, Outcome, PackedValues } from "../in-page/messages.ts";
import type { KeyPress } from "../in-page/overlay/menu-keys.ts";
import { pack } from "../in-page/packed-values.ts";
import { cancellableEvent, Listeners } from "../listeners.ts";
import type { LayerLine } from "../layer-line.ts";
import type { ShellPageCalls } from "../page-calls.ts";
import type { Page, PageMessage, PageObserver } from "../page/page.ts";
import type { PageFiles } from "../page/page-files.ts";
import { codeOf, failed } from "./net-errors.ts";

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
  readonly #options: Options;
  #page: Page | undefined;
  /** What was last asked for: it is loaded again after a crash. */
  #wanted = "";
  #backgroundColor = "";
  #loading = false;
  /** Loads of ours that the browser has not answered. It tells us why they fail. */
  #navigations = 0;
  #failureTold = false;
  #crashed = false;
  #destroyed = false;

  readonly #loadStarted = new Listeners();
  readonly #loadFinished = new Listeners();
  readonly #loadFailed = new Listeners<[LoadFailure]>();
  readonly #gone = new Listeners<[string]>();
  readonly #willNavigate = new Listeners<[Leaving]>();
  readonly #windowRequested = new Listeners<[string]>();
  readonly #contextMenu = new Listeners<[ContextMenuRequest]>();
  readonly #ended = new Listeners();
  readonly onLoadStarted = this.#loadStarted.add;
  readonly onLoadFinished = this.#loadFinished.add;
  readonly onLoadFailed = this.#loadFailed.add;
  readonly onGone = this.#gone.add;
  readonly onWillNavigate = this.#willNavigate.add;
  readonly onWindowRequested = this.#windowRequested.add;
  readonly onContextMenu = this.#contextMenu.add;
  readonly onDestroyed = this.#ended.add;

  constructor(options: Options) {
    this.#options = options;
    this.id = options.id;
    this.window = options.window;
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
    this.#wanted = address;
    const page = this.#page;
    if (!page) throw new Error("The window has no page at the moment.");
    const loaded = this.nextLoad();
    this.#crashed = false;
    this.#loading = true;
    this.#navigations += 1;
    const errorText = await page.load(address).finally(() => (this.#navigations -= 1));
    if (errorText) this.#fail({ code: codeOf(errorText), address, mainFrame: true });
    return loaded;
  }

  currentFile(): string | undefined {
    return this.#options.files.fileOf(this.currentAddress());
  }

  currentAddress(): string {
    return this.#page?.address ?? this.#wanted;
  }

  isLoading(): boolean {
    return this.#loading;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  reload({ bypassCache = false } = {}): void {
    if (this.#crashed) void this.loadAddress(this.#wanted).catch(() => {});
    else this.#page?.reload({ ignoreCache: bypassCache });
  }

  send(channel: string, ...payload: readonly unknown[]): void {
    this.#page?.line.toBridge({ kind: "event", channel, payload: pack(payload) });
  }

  async evaluate(expression: string): Promise<unknown> {
    if (!this.#page) throw new Error("The window has no page at the moment.");
    return this.#page.evaluate(expression);
  }

  paste(): void {
    // A key press without a key carries the command to whatever field has the focus.
    const press = { type: "rawKeyDown", commands: ["paste"] };
    this.#page?.session.tell("Input.dispatchKeyEvent", press);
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
        this.#windowRequested.emit(message.address);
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

  loadStarted(): void {
    this.#loading = true;
    this.#failureTold = false;
    this.#loadStarted.emit();
  }

  loadFinished(): void {
    this.#loading = false;
    this.#loadFinished.emit();
  }

  loadFailed(address: string, mainFrame: boolean): void {
    const isToldElsewhere = this.#navigations > 0 || this.#failureTold;
    if (!mainFrame || !isToldElsewhere) this.#fail({ code: failed, address, mainFrame });
  }

  crashed(): void {
    this.#crashed = true;
    this.#loading = false;
    this.left();
    this.#gone.emit("crashed");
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
      page.line.toBridge({ kind: "answer", id, outcome });
    } catch (error) {
      // What the handler gave can't be written as JSON.
      page.line.toBridge({ kind: "answer", id, outcome: { error: String(error) } });
    }
  }

  #fail(failure: LoadFailure): void {
    if (failure.mainFrame) {
      this.#loading = false;
      this.#failureTold = true;
    }
    this.#loadFailed.emit(failure);
  }

  /** The page was held back from leaving until it is known whether it may. */
  #leave(address: string): void {
    const event = Object.assign(cancellableEvent(), { address });
    this.#willNavigate.emit(event);
    if (!event.defaultPrevented) void this.loadAddress(address).catch(() => {});
  }

  /** Resolves when the page that comes next has loaded. */
  nextLoad(): Promise<void> {
    const outcome = new Promise<void>((resolve, reject) => {
      const removers: Unsubscribe[] = [];
      const settle = (action: () => void) => () => {
        for (const remove of removers) remove();
        action();
      };
      const fail = (reason: string) => settle(() => reject(new Error(reason)));
      removers.push(
        this.onLoadFinished(settle(resolve)),
        this.onLoadFailed(({ mainFrame, code, address }) => {
          if (mainFrame) fail(`${address} could not be loaded (${code}).`)();
        }),
        this.onGone(fail("The page ended while it was loading.")),
        this.onDestroyed(fail("The window was closed while its page was loading.")),
      );
    });
    // Whoever asked may have failed by now, and waits no more.
    outcome.catch(() => {});
    return outcome;
  }
}
