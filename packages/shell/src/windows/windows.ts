import { UntilEnd } from "../browser/until-end.ts";
import type { NewTarget, WindowBrowser } from "../browser/window-browser.ts";
import type { Rectangle, ShellWindow, WindowOptions, Windows } from "../desktop-shell.ts";
import type { Area, BrowserWindow } from "../in-page/companion/chrome-api.ts";
import type { CompanionEvent } from "../in-page/companion/messages.ts";
import { Listeners } from "../listeners.ts";
import { Page, type MediaFeature } from "../page/page.ts";
import type { PageScripts } from "../page/page-scripts.ts";
import type { PageServer } from "../page/page-server.ts";
import { WindowContents, type ContentsServices } from "./contents.ts";
import { BrowserBackedWindow } from "./window.ts";

interface Options extends ContentsServices {
  /** The browser that runs, or is on its way. */
  browser: () => Promise<WindowBrowser>;
  server: PageServer;
  scripts: (pageArguments: readonly string[]) => PageScripts;
  /** How pages name their browser, if not by its own name. */
  userAgent: () => string | undefined;
  isDark: () => boolean;
}

interface OpenWindow {
  window: BrowserBackedWindow;
  options: WindowOptions;
  /** Belongs to the shell, not to the program: a dialog that has no window to lie in. */
  own: boolean;
}

export class ShellWindows implements Windows {
  readonly #options: Options;
  readonly #open = new Map<number, OpenWindow>();
  readonly #ends = new WeakMap<WindowBrowser, UntilEnd>();
  readonly #allClosed = new Listeners();
  readonly onAllClosed = this.#allClosed.add;
  #lastId = 0;
  #workAreas: readonly Rectangle[] = [];

  constructor(options: Options) {
    this.#options = options;
  }

  async create(options: WindowOptions, own = false): Promise<BrowserBackedWindow> {
    const id = ++this.#lastId;
    const { files, calls, layer, useKeys } = this.#options;
    const window: BrowserBackedWindow = new BrowserBackedWindow({
      ...options,
      id,
      contents: (window) =>
        new WindowContents({
          id,
          window,
          files,
          calls,
          layer,
          useKeys,
          focusChanged: (focused) => window.focusChanged(focused),
          closeRequested: () => window.mayClose(),
        }),
      onClosed: () => this.#forget(id),
    });
    if (options.backgroundColor) window.setBackgroundColor(options.backgroundColor);
    await this.#showFirst({ window, options, own });
    if (options.title) window.setTitle(options.title);
    if (options.fullScreen) window.setFullScreen(true);
    return window;
  }

  all(): readonly ShellWindow[] {
    return [...this.#open.values()].flatMap(({ window, own }) => (own ? [] : [window]));
  }

  focused(): ShellWindow | undefined {
    return this.all().find((window) => window.isFocused());
  }

  workAreas(): readonly Rectangle[] {
    return this.#workAreas;
  }

  /** The browser has crashed. */
  detachAll(): void {
    for (const { window } of this.#open.values()) window.detach();
  }

  /** Shows all windows in a new browser, after the end of the one that they were in. */
  async reopen(): Promise<void> {
    const browser = this.#options.browser();
    const open = [...this.#open.values()];
    await Promise.allSettled(open.map((entry) => this.#show(entry)));
    // The new one has crashed as well, and the next is on its way.
    if (this.#options.browser() !== browser) return;
    for (const { window } of open) {
      if (window.shown) window.contents.load.crash("browser-crashed");
      else window.closed();
    }
  }

  /** The browser is gone and no other comes. */
  closeAll(): void {
    for (const { window } of this.#open.values()) window.closed();
  }

  /** The theme has changed. */
  showTheme(): void {
    for (const { window } of this.#open.values()) window.contents.page?.emulate(this.#media());
  }

  /** A page stands still until this is answered. */
  async answerBlockingCall(frameId: string, call: string): Promise<string> {
    const open = [...this.#open.values()].find(({ window }) => window.shown?.targetId === frameId);
    const page = open?.window.contents.page;
    if (!page) throw new Error("The call comes from no window.");
    return page.answerBlockingCall(call);
  }

  hear(event: CompanionEvent): void {
    if (event.type === "worker-ready" || event.type === "work-areas") {
      this.#workAreas = event.workAreas.map(({ left, top, width, height }) => ({
        x: left,
        y: top,
        width,
        height,
      }));
    }
    if (event.type === "window-changed") {
      for (const { window } of this.#open.values()) {
        if (window.shown?.windowId === event.window.id) window.changed(event.window);
      }
    }
  }

  /** A browser that crashes meanwhile is no reason to have no window: the next one shows it. */
  async #showFirst(entry: OpenWindow): Promise<void> {
    const running = this.#options.browser();
    try {
      await this.#show(entry, running);
    } catch (error) {
      const { connection, ended } = await running;
      if (!connection.closed || (await ended).orderly) throw error;
      entry.window.detach();
      await this.#show(entry);
    }
  }

  /** Opens a window of the browser for one of ours. */
  async #show(entry: OpenWindow, running = this.#options.browser()): Promise<void> {
    const { window, options } = entry;
    const browser = await running;
    const { session, companion } = browser;
    let target: NewTarget | undefined;
    const loaded = window.contents.nextLoad();

    const place = this.#open.has(window.id) ? window.getNormalBounds() : options.bounds;
    const { x: left, y: top, width, height } = place ?? {};
    const shown = await browser.openWindow(
      { left, top, width, height },
      {
        ground: window.contents.backgroundColor,
        attached: (attached) => {
          target = attached;
          return this.#fill(entry, browser, attached);
        },
        closeRequested: () => window.mayClose(),
        mayLoad: (address) => window.contents.page?.mayLoad(address) ?? true,
        gone: () => window.closed(),
      },
    );
    // A browser that was killed tells nothing of its pages.
    const untilEnd = this.#ends.get(browser) ?? new UntilEnd(browser.ended);
    this.#ends.set(browser, untilEnd);
    await untilEnd.wait(loaded);
    const activate = () => companion.worker("focusWindow", shown.id);
    const { targetId = "", host } = target ?? {};
    const { id: windowId } = shown;
    window.attach({ browser: session, targetId, windowId, host: host?.window, activate }, shown);
    this.#open.set(window.id, entry);
    // The theme may have changed while the window was on its way.
    window.contents.page?.emulate(this.#media());
    // Whatever was told of the window while it was not ours yet.
    const { bounds } = await session.send<{
      bounds: Area & { windowState: BrowserWindow["state"] };
    }>("Browser.getWindowBounds", { windowId: shown.id });
    window.changed({ ...shown, ...bounds, state: bounds.windowState });
  }

  /** Puts the contents into a window that was just opened. Resolves when a page may come. */
  #fill(
    { window, options }: OpenWindow,
    browser: WindowBrowser,
    target: NewTarget,
  ): Promise<unknown> {
    const { server, scripts, userAgent } = this.#options;
    const { contents } = window;
    const page = new Page({
      ...target,
      connection: browser.connection,
      scripts: scripts(options.pageArguments ?? []),
      userAgent: userAgent(),
      parcels: server,
      files: browser.files,
      observer: contents,
    });
    contents.attach(page);
    page.emulate(this.#media());
    return page.ready;
  }

  /** Told in any case: the browser may have started with other colours than the system's. */
  #media(): MediaFeature[] {
    return [{ name: "prefers-color-scheme", value: this.#options.isDark() ? "dark" : "light" }];
  }

  #forget(id: number): void {
    const open = this.#open.get(id);
    this.#open.delete(id);
    if (open && !open.own && this.all().length === 0) this.#allClosed.emit();
  }
}
