import type { PageEvent } from "./page-event.ts";
import type { SystemUpdater } from "./system-updater.ts";
import type { Views } from "./views.ts";

/**
 * The desktop as the main process sees it. Everything of the program goes through this interface,
 * so that another shell could take its place.
 *
 * What a platform can't give answers in a defined way: `false`, `undefined`, or "unsupported".
 */
export interface DesktopShell {
  readonly application: Application;
  readonly windows: Windows;
  readonly calls: PageCalls;
  readonly menus: Menus;
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly images: Images;
  readonly theme: Theme;
  readonly notifications: Notifications;
  readonly system: SystemServices;
  readonly network: ShellNetwork;
  readonly scripts: ScriptRunner;
  /** Missing where windows can't hold pages of the web. Known once the browser has started. */
  readonly views?: Views | undefined;
  /** Missing where the system has nothing that replaces an installed program by a newer version. */
  readonly updater?: SystemUpdater | undefined;
  /**
   * Has `views` be there from the next start on, if that start asks for them, too. Resolves when it is on its
   * way; where it can't be done, nothing changes.
   */
  prepareViews(): Promise<void>;
  /** Opens another folder with pages of the program; `name` stands for it in their addresses. */
  addPages(name: string, folder: string): void;
}

/** Removes the listener that was added. A second call does nothing. */
export type Unsubscribe = () => void;

/** An event that a listener may hold back. */
export interface CancellableEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Application {
  readonly name: string;
  readonly version: string;
  /** Version of this shell, and of the browser engine that draws the pages. */
  readonly shellVersion: string;
  readonly engineVersion: string;
  /**
   * How pages name their browser to the web. Known once the browser has started; another text holds
   * for every window that is made afterwards.
   */
  userAgent: string;
  /** Whether this is an installed program, not a development checkout. */
  readonly packaged: boolean;
  /** Read-only files shipped beside the program. */
  readonly resourcesFolder: string;
  readonly homeFolder: string;
  readonly downloadsFolder: string;
  /** The user's languages, the preferred one first. */
  readonly preferredLanguages: readonly string[];

  /**
   * Asks for the lock that lets one program run at a time on `folder`. The loser's arguments have
   * then reached the winner's `secondInstance` listeners, and the loser should end. Rejects with a
   * sentence for the user when the program that has the lock doesn't answer.
   */
  requestSingleInstance(folder: string, args: readonly string[]): Promise<boolean>;
  /** Starts the browser on its profile below `profileFolder`. Windows can be made afterwards. */
  start(options: { profileFolder: string }): Promise<void>;
  /** Passes `beforeQuit` every time; when no listener holds it back, everything ends. */
  quit(): void;
  /** Shows a message without any window or browser of ours, then ends the process with status 1. */
  failAtStart(title: string, text: string): never;
  /** Makes this program the system's handler of addresses with the scheme. */
  registerScheme(scheme: string): boolean;
  showAbout(about: { name: string; version: string; credits?: string }): void;

  /**
   * A listener that answers `false` refuses, since this program is about to end: the new start then
   * waits until it has ended, and takes its place.
   */
  onSecondInstance(listener: (args: readonly string[]) => unknown): Unsubscribe;
  /**
   * The system hands an address of a registered scheme to the running program. Only macOS does;
   * elsewhere the event never comes, and the address is an argument of a second start.
   */
  onAddressOpened(listener: (address: string) => void): Unsubscribe;
  /**
   * The user brings the program forward by its icon in the dock. Only macOS has one; elsewhere the
   * event never comes, and the program is started a second time.
   */
  onActivated(listener: () => void): Unsubscribe;
  onAllWindowsClosed(listener: () => void): Unsubscribe;
  onBeforeQuit(listener: (event: CancellableEvent) => void): Unsubscribe;
  /** The browser ended by itself and could not be started again. */
  onBrowserLost(listener: (reason: string) => void): Unsubscribe;
}

export interface WindowOptions {
  bounds?: Partial<Rectangle>;
  minimumWidth?: number;
  minimumHeight?: number;
  fullScreen?: boolean;
  backgroundColor?: string;
  title?: string;
  /** Told to the page before its scripts run, as `arguments` of the bridge script. */
  pageArguments?: readonly string[];
}

export interface Windows {
  /**
   * The window is made hidden. On a desktop that hides no windows it stands there empty, in its
   * background colour, until it is shown, and `hide` takes it into the task bar.
   */
  create(options: WindowOptions): Promise<ShellWindow>;
  all(): readonly ShellWindow[];
  focused(): ShellWindow | undefined;
  /** Work areas of all displays, the primary one first. */
  workAreas(): readonly Rectangle[];
}

export type WindowEvent =
  | "focus"
  | "blur"
  | "show"
  | "hide"
  | "minimize"
  | "restore"
  | "move"
  | "resize"
  | "enter-full-screen"
  | "leave-full-screen"
  | "closed";

export interface ShellWindow {
  /** Unique for the run. */
  readonly id: number;
  readonly contents: PageContents;
  show(): void;
  hide(): void;
  focus(): void;
  moveTop(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  setFullScreen(fullScreen: boolean): void;
  /** Asks to close: `close` listeners may hold it back. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isFocused(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  getBounds(): Rectangle;
  /** The bounds that the window has, or returns to, when it is neither maximised nor full screen. */
  getNormalBounds(): Rectangle;
  setBounds(bounds: Partial<Rectangle>): void;
  /** Holds until the window loads another page, whatever the page calls itself. */
  setTitle(title: string): void;
  setBackgroundColor(color: string): void;
  on(event: WindowEvent, listener: () => void): Unsubscribe;
  onClose(listener: (event: CancellableEvent) => void): Unsubscribe;
}

/** A frame that a page has named, right below it. */
export interface NamedFrame {
  name: string;
  /** Of the document in it. */
  address: string;
}

export interface FrameFailure extends NamedFrame {
  /** What the server answered, from 400 on, or a negative number where nothing came. */
  code: number;
}

export interface LoadFailure {
  /** The browser's error number; −3 is a cancelled load. */
  code: number;
  address: string;
  mainFrame: boolean;
}

export interface ContextMenuRequest {
  x: number;
  y: number;
  editable: boolean;
  selectedText: string;
  canUndo: boolean;
  canRedo: boolean;
  canCut: boolean;
  canCopy: boolean;
  canPaste: boolean;
  canSelectAll: boolean;
}

/** The page that a window shows. */
export interface PageContents {
  /** Unique for the run, and never used again. */
  readonly id: number;
  readonly window: ShellWindow;
  /** Loads a page of the program from the disk; it gets the private address of the program's pages. */
  loadFile(path: string, query?: Record<string, string>): Promise<void>;
  loadAddress(address: string): Promise<void>;
  /** The file that the main frame shows, if it is a page of the program. */
  currentFile(): string | undefined;
  currentAddress(): string;
  isLoading(): boolean;
  isDestroyed(): boolean;
  reload(options?: { bypassCache?: boolean }): void;
  /** Sends an event to the page's `zundra` subscriptions. Without a payload none arrives. */
  send(channel: string, ...payload: readonly unknown[]): void;
  /** The same for an event that goes to several pages: it's written as text once. */
  sendEvent(event: PageEvent): void;
  /** Evaluates an expression as if the user had asked for it. */
  evaluate(expression: string): Promise<unknown>;
  /**
   * Reads what the page keeps under a `blob:` address, however long it is: a call's arguments would
   * hold the program meanwhile. Its policy must allow connections to such addresses.
   */
  readBlob(address: string, maximumBytes: number): Promise<Uint8Array>;
  /** Pastes the clipboard into the focused field. */
  paste(): void;
  onLoadStarted(listener: () => void): Unsubscribe;
  onLoadFinished(listener: () => void): Unsubscribe;
  onLoadFailed(listener: (failure: LoadFailure) => void): Unsubscribe;
  /** The page's process ended. "clean-exit" is an orderly end. */
  onGone(listener: (reason: string) => void): Unsubscribe;
  /** The page itself wants its main frame to go elsewhere. */
  onWillNavigate(listener: (event: CancellableEvent & { address: string }) => void): Unsubscribe;
  /** The page, or a frame in it, wants a new window. None is ever opened; a listener may use the address. */
  onWindowRequested(listener: (address: string, frame?: NamedFrame) => void): Unsubscribe;
  /** A named frame shows no more than that its document didn't come. */
  onFrameFailed(listener: (failure: FrameFailure) => void): Unsubscribe;
  onContextMenu(listener: (request: ContextMenuRequest) => void): Unsubscribe;
  /** Escape was pressed in a frame of the page, such as a PDF viewer, which gets it as well. */
  onFrameEscape(listener: () => void): Unsubscribe;
  onDestroyed(listener: () => void): Unsubscribe;
}

/** Who called, as the browser tells it: the page has no say in it. */
export interface Caller {
  readonly contents: PageContents;
  readonly mainFrame: boolean;
  readonly address: string;
  /** The file behind the frame's address, if it is a page of the program. */
  readonly file?: string;
}

/** Calls from pages. A channel has one handler; a call to a channel without one is rejected. */
export interface PageCalls {
  /**
   * The page gets the result, or an error with the message of what was thrown. A file in the result
   * is a `FileAnswer`.
   */
  handle(channel: string, handler: CallHandler): Unsubscribe;
  /** The page waits for nothing and learns nothing. */
  on(channel: string, listener: (caller: Caller, args: readonly unknown[]) => void): Unsubscribe;
  /** The page stands still until the handler has answered. */
  handleBlocking(channel: string, handler: CallHandler): Unsubscribe;
}

export type CallHandler = (caller: Caller, args: readonly unknown[]) => unknown;

export type MenuRole =
  | "about"
  | "services"
  | "hide"
  | "hide-others"
  | "show-all"
  | "quit"
  | "close"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "paste-and-match-style"
  | "delete"
  | "select-all"
  | "reload"
  | "force-reload"
  | "developer-tools"
  | "reset-zoom"
  | "zoom-in"
  | "zoom-out"
  | "full-screen"
  | "minimize"
  | "zoom-window"
  | "front"
  | "window"
  | "help";

export type MenuItem =
  | { type: "separator" }
  | {
      type?: "item";
      /** A role brings its own action, and its accelerator unless one is given. */
      role?: MenuRole;
      label?: string;
      /** Such as "CmdOrCtrl+Shift+N". */
      accelerator?: string;
      enabled?: boolean;
      checked?: boolean;
      submenu?: readonly MenuItem[];
      /** Gets the window that the item was used in. */
      click?: (window: ShellWindow | undefined) => void;
    };

export interface Menus {
  /** Accelerators work in every window, also without an open menu. */
  setApplicationMenu(items: readonly MenuItem[]): void;
  /** Resolves when the menu is closed again. */
  popUp(
    window: ShellWindow,
    items: readonly MenuItem[],
    at?: { x: number; y: number },
    /** For who hears the menu and doesn't see it. */
    name?: string,
  ): Promise<void>;
}

export interface FileFilter {
  name: string;
  /** Without the dot. */
  extensions: readonly string[];
}

export interface Dialogs {
  /** Gives the index of the button. */
  showMessage(
    window: ShellWindow | undefined,
    options: {
      type?: "none" | "info" | "warning" | "error" | "question";
      title?: string;
      message: string;
      detail?: string;
      buttons: readonly string[];
      defaultButton?: number;
      /** What Escape and closing the dialog mean. */
      cancelButton?: number;
    },
  ): Promise<number>;
  /**
   * Gives nothing when cancelled. Without a path it begins where the user chose last under the same title and
   * `firstFolder`, which is where it begins the first time.
   */
  chooseFiles(
    window: ShellWindow | undefined,
    options: {
      title?: string;
      message?: string;
      defaultPath?: string;
      filters?: readonly FileFilter[];
      several?: boolean;
      /** Folders in place of files. */
      folders?: boolean;
      mayCreateFolder?: boolean;
      firstFolder?: string | undefined;
    },
  ): Promise<readonly string[] | undefined>;
  chooseSavePath(
    window: ShellWindow | undefined,
    options: {
      title?: string;
      defaultPath?: string;
      filters?: readonly FileFilter[];
      firstFolder?: string | undefined;
    },
  ): Promise<string | undefined>;
}

/** Every read may fail: another program may hold the clipboard. */
export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  readHtml(): Promise<string>;
  /** As PNG; nothing when there is no image. */
  readImage(): Promise<Uint8Array | undefined>;
  writeImage(png: Uint8Array): Promise<void>;
}

export interface Images {
  /** Any image that the browser can show, as PNG; nothing when it can't read it. */
  toPng(image: Uint8Array): Promise<Uint8Array | undefined>;
}

export type ThemeSource = "system" | "light" | "dark";

export interface Theme {
  source: ThemeSource;
  readonly dark: boolean;
  onChanged(listener: () => void): Unsubscribe;
}

export interface NotificationOptions {
  id: string;
  groupId?: string;
  title: string;
  subtitle?: string;
  body?: string;
  silent?: boolean;
}

export interface ShellNotification {
  show(): void;
  close(): void;
  on(event: "show" | "close" | "click", listener: () => void): Unsubscribe;
  on(event: "failed", listener: (reason: string) => void): Unsubscribe;
}

export interface Notifications {
  isSupported(): boolean;
  create(options: NotificationOptions): ShellNotification;
}

export interface SystemServices {
  /** Opens an address in the user's own browser. */
  openAddress(address: string): Promise<void>;
  /** Gives the reason when the system could not open it, else an empty text. */
  openPath(path: string): Promise<string>;
  /** Shows a file in the system's file manager. */
  revealFile(path: string): void;
  /** Keeps the computer from falling asleep, though not its screen, until the function that comes back is called. */
  holdAwake(): Promise<Unsubscribe>;
  /** Shows the program's icon in the dock, where the system has one. */
  setDockIcon(path: string): void;
}

export interface ShellNetwork {
  /** Like the global `fetch`, through the system's proxies. */
  fetch(input: string | URL | Request, init?: RequestInit): Promise<Response>;
  /** The rule for an address as proxy scripts write it: "PROXY host:port; DIRECT". */
  resolveProxy(address: string): Promise<string>;
}

/** A script that runs in a process of its own, started with the program's own executable. */
export interface ScriptChild {
  readonly pid: number | undefined;
  send(message: unknown): void;
  onMessage(listener: (message: unknown) => void): Unsubscribe;
  onExit(listener: (code: number | null, signal: string | null) => void): Unsubscribe;
  kill(signal?: "SIGTERM" | "SIGKILL"): void;
}

export interface ScriptRunner {
  /** Program, arguments and environment with which any other program can run a script of ours. */
  command(
    script: string,
    args?: readonly string[],
  ): { program: string; args: string[]; env: Record<string, string> };
  start(
    script: string,
    options?: { args?: readonly string[]; env?: Record<string, string>; detached?: boolean },
  ): ScriptChild;
}
