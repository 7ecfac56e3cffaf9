import type {
  CallHandler,
  Caller,
  CancellableEvent,
  DesktopShell,
  FrameFailure,
  LoadFailure,
  MenuItem,
  NamedFrame,
  NotificationOptions,
  PageContents,
  Rectangle,
  ShellNotification,
  ShellWindow,
  ThemeSource,
  Unsubscribe,
  WindowEvent,
  WindowOptions,
} from "@zundra/shell/desktop-shell";
import type { PageEvent } from "@zundra/shell/page-event";

/** Listeners of one event, and the way to raise it. */
class Signal<Payload extends unknown[]> {
  readonly #listeners = new Set<(...payload: Payload) => unknown>();

  readonly listen = (listener: (...payload: Payload) => unknown): Unsubscribe => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly raise = (...payload: Payload): void => {
    for (const listener of this.#listeners) listener(...payload);
  };
}

function cancellable<Fields extends object>(fields: Fields): CancellableEvent & Fields {
  let defaultPrevented = false;
  const event = { preventDefault: () => void (defaultPrevented = true), ...fields };
  return Object.defineProperty(event, "defaultPrevented", {
    get: () => defaultPrevented,
  }) as CancellableEvent & Fields;
}

let lastId = 0;

/** A window's page. `sent` holds what the main process told it; the other signals are the test's. */
export class FakeContents implements PageContents {
  readonly id = ++lastId;
  readonly window: FakeWindow;
  readonly sent: { channel: string; payload: readonly unknown[] }[] = [];
  readonly loads: { path: string; query: Record<string, string> }[] = [];
  readonly reloads: { bypassCache?: boolean }[] = [];
  loading = false;
  address = "";
  /** What `evaluate` gives. */
  evaluation: unknown = true;
  pasted = 0;
  readonly loadStarted = new Signal<[]>();
  readonly loadFinished = new Signal<[]>();
  readonly loadFailed = new Signal<[LoadFailure]>();
  readonly gone = new Signal<[string]>();
  readonly willNavigate = new Signal<[CancellableEvent & { address: string }]>();
  readonly windowRequested = new Signal<[string, NamedFrame?]>();
  readonly frameFailed = new Signal<[FrameFailure]>();
  readonly contextMenu = new Signal<Parameters<Parameters<PageContents["onContextMenu"]>[0]>>();
  readonly frameEscape = new Signal<[]>();
  readonly destroyed = new Signal<[]>();
  readonly onLoadStarted = this.loadStarted.listen;
  readonly onLoadFinished = this.loadFinished.listen;
  readonly onLoadFailed = this.loadFailed.listen;
  readonly onGone = this.gone.listen;
  readonly onWillNavigate = this.willNavigate.listen;
  readonly onWindowRequested = this.windowRequested.listen;
  readonly onFrameFailed = this.frameFailed.listen;
  readonly onContextMenu = this.contextMenu.listen;
  readonly onFrameEscape = this.frameEscape.listen;
  readonly onDestroyed = this.destroyed.listen;

  constructor(window: FakeWindow) {
    this.window = window;
  }

  async loadFile(path: string, query: Record<string, string> = {}): Promise<void> {
    this.loads.push({ path, query });
    this.address = path;
    this.startLoading();
  }

  async loadAddress(address: string): Promise<void> {
    await this.loadFile(address);
  }

  startLoading(): void {
    this.loading = true;
    this.loadStarted.raise();
  }

  finishLoading(): void {
    this.loading = false;
    this.loadFinished.raise();
  }

  /** Whether the page would let itself be led there. */
  navigate(address: string): boolean {
    const event = cancellable({ address });
    this.willNavigate.raise(event);
    return !event.defaultPrevented;
  }

  readBlob = () => Promise.reject(new Error("The page has no such file."));

  currentFile = () => (this.address.startsWith("/") ? this.address : undefined);
  currentAddress = () => this.address;
  isLoading = () => this.loading;
  isDestroyed = () => this.window.isDestroyed();
  reload = (options = {}) => void this.reloads.push(options);
  send = (channel: string, ...payload: readonly unknown[]) =>
    void this.sent.push({ channel, payload });
  sendEvent = ({ channel, payload }: PageEvent) => this.send(channel, ...payload);
  evaluate = async () => this.evaluation;
  paste = () => {
    this.pasted += 1;
  };

  /** The payloads that came on the channel. */
  received(channel: string): readonly (readonly unknown[])[] {
    return this.sent.filter((message) => message.channel === channel).map(({ payload }) => payload);
  }
}

export class FakeWindow implements ShellWindow {
  readonly id = ++lastId;
  readonly contents = new FakeContents(this);
  readonly options: WindowOptions;
  readonly #events = new Signal<[WindowEvent]>();
  readonly #closing = new Signal<[CancellableEvent]>();
  readonly state = {
    visible: false,
    focused: false,
    minimized: false,
    maximized: false,
    fullScreen: false,
    destroyed: false,
  };
  bounds: Rectangle;
  title = "";
  backgroundColor = "";

  constructor(options: WindowOptions = {}) {
    this.options = options;
    this.bounds = { x: 0, y: 0, width: 1240, height: 850, ...options.bounds };
    this.state.fullScreen = options.fullScreen ?? false;
  }

  on = (event: WindowEvent, listener: () => void): Unsubscribe =>
    this.#events.listen((raised) => raised === event && listener());
  onClose = this.#closing.listen;
  raise = this.#events.raise;

  /** Changes the state as the window manager would, and tells. */
  change(state: Partial<FakeWindow["state"]>, event: WindowEvent): void {
    Object.assign(this.state, state);
    this.raise(event);
  }

  show = () => this.change({ visible: true }, "show");
  hide = () => this.change({ visible: false, focused: false }, "hide");
  focus = () => this.change({ focused: true }, "focus");
  blur = () => this.change({ focused: false }, "blur");
  moveTop = () => {};
  minimize = () => this.change({ minimized: true, focused: false }, "minimize");
  restore = () => this.change({ minimized: false }, "restore");
  maximize = () => this.change({ maximized: true }, "resize");
  unmaximize = () => this.change({ maximized: false }, "resize");
  setFullScreen = (fullScreen: boolean) =>
    this.change({ fullScreen }, fullScreen ? "enter-full-screen" : "leave-full-screen");
  setBounds = (bounds: Partial<Rectangle>) => {
    Object.assign(this.bounds, bounds);
    this.raise("resize");
  };
  setTitle = (title: string) => void (this.title = title);
  setBackgroundColor = (color: string) => void (this.backgroundColor = color);
  getBounds = () => ({ ...this.bounds });
  getNormalBounds = () => ({ ...this.bounds });
  isDestroyed = () => this.state.destroyed;
  isVisible = () => this.state.visible;
  isMinimized = () => this.state.minimized;
  isFocused = () => this.state.focused;
  isMaximized = () => this.state.maximized;
  isFullScreen = () => this.state.fullScreen;

  close(): void {
    const event = cancellable({});
    this.#closing.raise(event);
    if (!event.defaultPrevented) this.destroy();
  }

  destroy(): void {
    if (this.state.destroyed) return;
    this.change({ destroyed: true, visible: false, focused: false }, "closed");
    this.contents.destroyed.raise();
  }
}

export class FakeNotification implements ShellNotification {
  readonly options: NotificationOptions;
  readonly #events = new Signal<[event: string, reason?: string]>();
  shown = 0;
  closed = 0;

  constructor(options: NotificationOptions) {
    this.options = options;
  }

  show = () => {
    this.shown += 1;
  };
  close = () => {
    this.closed += 1;
  };
  on = (event: string, listener: (reason: string) => void): Unsubscribe =>
    this.#events.listen((raised, reason = "") => raised === event && listener(reason));
  raise = this.#events.raise;
}

/**
 * A desktop without a screen. What the program does to it stands in its fields, and what a user or
 * the system would do is raised by the test.
 */
export function fakeShell() {
  const windows: FakeWindow[] = [];
  const notifications: FakeNotification[] = [];
  const handlers = new Map<string, CallHandler>();
  const application = {
    beforeQuit: new Signal<[CancellableEvent]>(),
    secondInstance: new Signal<[readonly string[]]>(),
    addressOpened: new Signal<[string]>(),
    activated: new Signal<[]>(),
    allWindowsClosed: new Signal<[]>(),
    browserLost: new Signal<[string]>(),
  };
  const done = {
    quits: 0,
    failure: undefined as { title: string; text: string } | undefined,
    menu: [] as readonly MenuItem[],
    poppedUp: [] as (readonly MenuItem[])[],
    openedAddresses: [] as string[],
    openedPaths: [] as string[],
    revealedFiles: [] as string[],
  };
  /** What the user will choose, and what lies in the clipboard. */
  const answers = {
    firstInstance: true,
    button: 0,
    files: undefined as readonly string[] | undefined,
    savePath: undefined as string | undefined,
    text: "",
    html: "",
    image: undefined as Uint8Array | undefined,
  };
  const themeChanged = new Signal<[]>();
  const theme = { source: "system" as ThemeSource, dark: false, onChanged: themeChanged.listen };
  const handle = (channel: string, handler: CallHandler): Unsubscribe => {
    handlers.set(channel, handler);
    return () => void handlers.delete(channel);
  };

  const openWindow = (options: WindowOptions = {}): FakeWindow => {
    const window = new FakeWindow(options);
    windows.push(window);
    return window;
  };

  const shell: DesktopShell = {
    prepareViews: async () => {},
    addPages: () => {},
    application: {
      name: "Zundra",
      version: "1.2.3",
      shellVersion: "1.0.0",
      engineVersion: "156.0.0.0",
      userAgent: "Browser/156.0",
      packaged: false,
      resourcesFolder: "/program/resources",
      homeFolder: "/home/user",
      downloadsFolder: "/home/user/Downloads",
      preferredLanguages: ["en"],
      requestSingleInstance: async () => answers.firstInstance,
      start: async () => {},
      quit() {
        const event = cancellable({});
        application.beforeQuit.raise(event);
        if (!event.defaultPrevented) done.quits += 1;
      },
      failAtStart(title, text) {
        done.failure = { title, text };
        throw new Error(`${title}: ${text}`);
      },
      registerScheme: () => true,
      showAbout: () => {},
      onSecondInstance: application.secondInstance.listen,
      onAddressOpened: application.addressOpened.listen,
      onActivated: application.activated.listen,
      onAllWindowsClosed: application.allWindowsClosed.listen,
      onBeforeQuit: application.beforeQuit.listen,
      onBrowserLost: application.browserLost.listen,
    },
    windows: {
      create: async (options) => openWindow(options),
      all: () => windows.filter((window) => !window.isDestroyed()),
      focused: () => windows.find((window) => window.isFocused()),
      workAreas: () => [{ x: 0, y: 25, width: 1440, height: 875 }],
    },
    calls: { handle, on: handle, handleBlocking: handle },
    menus: {
      setApplicationMenu: (items) => void (done.menu = items),
      popUp: async (_window, items) => void done.poppedUp.push(items),
    },
    dialogs: {
      showMessage: async () => answers.button,
      chooseFiles: async () => answers.files,
      chooseSavePath: async () => answers.savePath,
    },
    clipboard: {
      readText: async () => answers.text,
      writeText: async (text) => void (answers.text = text),
      readHtml: async () => answers.html,
      readImage: async () => answers.image,
      writeImage: async (image) => void (answers.image = image),
    },
    images: { toPng: async (image) => image },
    theme,
    notifications: {
      isSupported: () => true,
      create(options) {
        const notification = new FakeNotification(options);
        notifications.push(notification);
        return notification;
      },
    },
    system: {
      openAddress: async (address) => void done.openedAddresses.push(address),
      openPath: async (path) => (done.openedPaths.push(path), ""),
      revealFile: (path) => void done.revealedFiles.push(path),
      holdAwake: async () => () => {},
      setDockIcon: () => {},
    },
    network: { fetch, resolveProxy: async () => "DIRECT" },
    scripts: {
      command: (script, args = []) => ({
        program: process.execPath,
        args: [script, ...args],
        env: {},
      }),
      start() {
        throw new Error("This desktop starts no scripts.");
      },
    },
  };

  return {
    shell,
    windows,
    notifications,
    application,
    done,
    answers,
    openWindow,
    /** Makes the desktop dark or light, as the user would. */
    setDark(dark: boolean) {
      theme.dark = dark;
      themeChanged.raise();
    },
    /** All that pages can ask. */
    channels: () => [...handlers.keys()],
    /** Calls the main process as a page would. */
    async call(window: FakeWindow, channel: string, args: readonly unknown[] = [], who = {}) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nobody answers "${channel}".`);
      const { contents } = window;
      const file = contents.currentFile();
      const address = contents.currentAddress();
      const caller: Caller = { contents, mainFrame: true, address, ...(file && { file }), ...who };
      return handler(caller, args);
    },
  };
}

export type FakeShell = ReturnType<typeof fakeShell>;
