import type { Session } from "../browser/connection.ts";
import type {
  CancellableEvent,
  Rectangle,
  ShellWindow,
  WindowEvent,
  WindowOptions,
} from "../desktop-shell.ts";
import type { HostWindow } from "../host/host-window.ts";
import type { BrowserWindow } from "../in-page/companion/chrome-api.ts";
import { cancellableEvent, Listeners } from "../listeners.ts";
import type { WindowContents } from "./contents.ts";

type State = BrowserWindow["state"];

/** The window of the browser that shows ours. */
export interface ShownWindow {
  browser: Session;
  targetId: string;
  windowId: number;
  /** The page around ours, where it can hold others, too. */
  host?: HostWindow | undefined;
  /** Takes it out of the task bar if need be, lifts it above others and gives it the keyboard. */
  activate(): Promise<unknown>;
}

interface Options extends WindowOptions {
  id: number;
  contents: (window: BrowserBackedWindow) => WindowContents;
  /** The first thing to hear that the window is closed. */
  onClosed(): void;
}

/** How long a window must stand still before we put right where it stands, in milliseconds. */
const settlingTime = 200;
/** How often we try. Some desktops decide alone where windows stand. */
const mostCorrections = 3;

/** The system shows a window under its page's title. What the page calls itself later no longer reaches it. */
const holdTitle = `(title) => {
  Object.getOwnPropertyDescriptor(Document.prototype, "title").set.call(document, title);
  Object.defineProperty(document, "title", { configurable: true, writable: true, value: title });
}`;

/**
 * One window of the program. A browser has no hidden windows: one that wasn't shown yet stands there
 * with its background colour, and a hidden one is minimised.
 */
export class BrowserBackedWindow implements ShellWindow {
  readonly id: number;
  readonly contents: WindowContents;
  readonly #options: Options;
  readonly #events = new Map<WindowEvent, Listeners>();
  readonly #close = new Listeners<[CancellableEvent]>();
  readonly onClose = this.#close.add;
  #shown: ShownWindow | undefined;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #normalBounds = this.#bounds;
  #state: State = "normal";
  #visible = false;
  /** It lies in the task bar since it was hidden. */
  #hidden = false;
  /** Showing takes another way than the rest, and a longer one: what comes later waits for it. */
  #lastCommand: Promise<unknown> = Promise.resolve();
  #focused = false;
  #destroyed = false;
  /**
   * Where the window shall stand when it is neither maximised nor full screen any more. A desktop
   * gives such a window its old size back, and may do so after it was told another.
   */
  #wanted: Rectangle | undefined;
  #corrections = 0;
  #settling: NodeJS.Timeout | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.id = options.id;
    this.contents = options.contents(this);
  }

  get shown(): ShownWindow | undefined {
    return this.#shown;
  }

  /** The browser shows the window, for the first time or again after a crash. */
  attach(shown: ShownWindow, { left, top, width, height }: BrowserWindow): void {
    const state = this.#state;
    this.#shown = shown;
    this.#state = "normal";
    this.#bounds = { x: left, y: top, width, height };
    this.#normalBounds = this.#bounds;
    if (state !== "normal") this.#setState(state);
  }

  /** The window of the browser is gone. */
  detach(): void {
    this.#shown = undefined;
    this.contents.detach();
    this.focusChanged(false);
  }

  /** The browser tells that the window has moved, or changed its size or state. */
  changed({ left, top, width, height, state }: BrowserWindow): void {
    const before = this.#state;
    this.#state = state;
    if (before !== state) this.#tellState(before, state);
    if (state === "minimized") this.#hidden = !this.#visible;
    else if (this.#hidden) this.#becomeVisible();
    // On its way into the task bar and back a window reports places where it never stands.
    if (state === "minimized") return;
    this.#standAt({ x: left, y: top, width, height });
    this.#settle();
  }

  focusChanged(focused: boolean): void {
    if (this.#focused === focused) return;
    this.#focused = focused;
    this.#emit(focused ? "focus" : "blur");
  }

  show(): void {
    this.#activate();
    this.#becomeVisible();
  }

  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    this.minimize();
    this.#emit("hide");
  }

  focus(): void {
    this.#activate();
  }

  moveTop(): void {
    this.#activate();
  }

  minimize(): void {
    this.#changeState("minimized");
  }

  restore(): void {
    if (this.#state === "minimized") this.#activate();
    else this.#changeState("normal");
  }

  maximize(): void {
    this.#changeState("maximized");
  }

  unmaximize(): void {
    if (this.#state === "maximized") this.#changeState("normal");
  }

  setFullScreen(fullScreen: boolean): void {
    if (fullScreen !== this.isFullScreen()) this.#changeState(fullScreen ? "fullscreen" : "normal");
  }

  close(): void {
    if (!this.#destroyed && this.mayClose()) this.destroy();
  }

  destroy(): void {
    const { host, browser, targetId } = this.#shown ?? {};
    if (host) host.close();
    else browser?.tell("Target.closeTarget", { targetId });
    this.closed();
  }

  /** Asks the listeners. */
  mayClose(): boolean {
    const event = cancellableEvent();
    this.#close.emit(event);
    return !event.defaultPrevented;
  }

  /** The window is gone, whoever closed it. */
  closed(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    clearTimeout(this.#settling);
    this.detach();
    this.contents.destroyed();
    this.#options.onClosed();
    this.#emit("closed");
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  isVisible(): boolean {
    return this.#visible && !this.#destroyed;
  }

  isMinimized(): boolean {
    return this.#state === "minimized";
  }

  isFocused(): boolean {
    return this.#focused;
  }

  isMaximized(): boolean {
    return this.#state === "maximized";
  }

  isFullScreen(): boolean {
    return this.#state === "fullscreen";
  }

  getBounds(): Rectangle {
    return { ...(this.#wanted ?? this.#bounds) };
  }

  getNormalBounds(): Rectangle {
    return { ...(this.#wanted ?? this.#normalBounds) };
  }

  setBounds(bounds: Partial<Rectangle>): void {
    const wanted = this.#enlarge({ ...this.getNormalBounds(), ...bounds });
    const isNormal = this.#state === "normal";
    if (!isNormal) {
      this.#wanted = wanted;
      this.#corrections = mostCorrections;
      this.#setState("normal");
      this.#settle();
    }
    this.#place(wanted);
    // Known at once: who asks next must not get the old ones while the browser is at work.
    if (isNormal) this.#standAt(wanted);
  }

  setTitle(title: string): void {
    void this.contents.evaluate(`(${holdTitle})(${JSON.stringify(title)})`).catch(() => {});
  }

  setBackgroundColor(color: string): void {
    this.contents.setBackgroundColor(color);
  }

  on(event: WindowEvent, listener: () => void): () => void {
    let listeners = this.#events.get(event);
    if (!listeners) this.#events.set(event, (listeners = new Listeners()));
    return listeners.add(listener);
  }

  #emit(event: WindowEvent): void {
    this.#events.get(event)?.emit();
  }

  /** Shown, or brought back by the user. */
  #becomeVisible(): void {
    this.#hidden = false;
    if (this.#visible) return;
    this.#visible = true;
    this.#emit("show");
  }

  #standAt(bounds: Rectangle): void {
    const old = this.#bounds;
    this.#bounds = bounds;
    if (this.#state === "normal") this.#normalBounds = bounds;
    if (old.x !== bounds.x || old.y !== bounds.y) this.#emit("move");
    if (!hasSize(old, bounds)) this.#emit("resize");
  }

  #tellState(before: State, now: State): void {
    if (this.#visible && now === "minimized") this.#emit("minimize");
    if (this.#visible && before === "minimized") this.#emit("restore");
    this.contents.page?.setFullScreen(now === "fullscreen");
    if (before === "fullscreen") this.#emit("leave-full-screen");
    if (now === "fullscreen") this.#emit("enter-full-screen");
  }

  #changeState(state: State): void {
    this.#wanted = undefined;
    this.#setState(state);
  }

  #setState(state: State): void {
    const isLarge = state === "maximized" || state === "fullscreen";
    // The browser goes there only from a window that stands on the screen with its frame.
    if (isLarge && (this.#state === "minimized" || this.#state === "fullscreen")) {
      this.#setBrowserBounds({ windowState: "normal" });
    }
    this.#setBrowserBounds({ windowState: state });
  }

  #place({ x: left, y: top, width, height }: Rectangle): void {
    this.#setBrowserBounds({ left, top, width, height });
  }

  #activate(): void {
    this.#command((shown) => shown.activate());
  }

  #setBrowserBounds(bounds: Partial<BrowserWindow> | { windowState: State }): void {
    this.#command(({ browser, windowId, host }) => {
      browser.tell("Browser.setWindowBounds", { windowId, bounds });
      // The browser doesn't always tell that it has done it.
      host?.look();
    });
  }

  #command(command: (shown: ShownWindow) => unknown): void {
    const run = async () => this.#shown && command(this.#shown);
    // A window that is gone needs nothing any more.
    this.#lastCommand = this.#lastCommand.then(run).catch(() => {});
  }

  /** The browser knows no smallest size for windows. */
  #enlarge(bounds: Rectangle): Rectangle {
    const { minimumWidth = 0, minimumHeight = 0 } = this.#options;
    const { width, height } = bounds;
    return {
      ...bounds,
      width: Math.max(width, minimumWidth),
      height: Math.max(height, minimumHeight),
    };
  }

  #settle(): void {
    clearTimeout(this.#settling);
    this.#settling = setTimeout(() => this.#correct(), settlingTime).unref();
  }

  #correct(): void {
    const isNormal = this.#state === "normal";
    if (!this.#wanted) {
      const isTooSmall = !hasSize(this.#bounds, this.#enlarge(this.#bounds));
      if (isNormal && isTooSmall) this.setBounds({});
      return;
    }
    if (this.#corrections === 0 || (isNormal && hasSize(this.#bounds, this.#wanted))) {
      this.#wanted = undefined;
      return;
    }
    this.#corrections -= 1;
    if (!isNormal) this.#setState("normal");
    this.#place(this.#wanted);
    this.#settle();
  }
}

const hasSize = (bounds: Rectangle, { width, height }: Rectangle) =>
  bounds.width === width && bounds.height === height;
