import type {
  CancellableEvent,
  ContextMenuRequest,
  Rectangle,
  ShellWindow,
  Unsubscribe,
} from "./desktop-shell.ts";

/**
 * Pages of the web that lie in a window, beside the program's own page. They reach nothing of the
 * program: what they want comes as an event, and what nobody answers is refused.
 */
export interface Views {
  /** The page has no address yet, and lies asleep until it is placed. It ends with its window. */
  create(window: ShellWindow, options: ViewOptions): Promise<WebView>;
  /**
   * What all pages of a profile share. Profiles never see each other, and outlive the program, but for those of
   * views that leave nothing.
   */
  session(profile: string): WebSession;
}

export interface ViewOptions {
  profile: string;
  /** Such as "#2b2d31": shown until a page has drawn its own. */
  background: string;
  /** The profile is this view's alone, and ends with it. The background is also that of its documents. */
  leavesNothing?: boolean;
}

/** A tab's page, or that of a pop-up. */
export interface WebPage {
  /** Unique for the run. */
  readonly id: number;
  /** Of the document that is there; an empty text before the first. */
  readonly address: string;
  readonly title: string;
  readonly loading: boolean;
  /** Whether the keyboard is in the page, in a window that has it. */
  readonly focused: boolean;
  readonly destroyed: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly protocol: PageProtocol;

  /** Resolves when the browser is on its way there; how it ends, the events tell. */
  load(address: string): Promise<void>;
  stop(): void;
  reload(options?: { bypassCache?: boolean }): void;
  back(): void;
  forward(): void;
  focus(): void;
  /**
   * Gives what the script evaluates to, as plain data. It runs in a world of its own that page code
   * can't reach, or in the page's. With `allFrames` the result is that of the main frame.
   */
  run(script: string, options?: { world?: "page" | number; allFrames?: boolean }): Promise<unknown>;
  /** Holds for the document that is there. What it calls important wins against the site's own rules. */
  addStyle(css: string): Promise<void>;
  /** What the page shows, also where nobody sees it; nothing when that takes longer than the limit. */
  capture(type: "png" | "jpeg", limitMs: number): Promise<Uint8Array | undefined>;
  /** Acts on the field that has the focus. */
  edit(command: EditCommand): void;
  /** Saves what is there, with the page's own logins. */
  download(address: string): Promise<void>;
  /** Copies the picture at the place in the page. */
  copyImageAt(x: number, y: number): Promise<void>;
  /** Asks nobody. */
  close(): void;
  on<Name extends keyof WebPageEvents>(
    event: Name,
    listener: (event: WebPageEvents[Name]) => void,
  ): Unsubscribe;
}

export type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

/**
 * - `shown`: the user sees and uses it.
 * - `working`: nobody sees it, but it lives, and can be clicked and photographed.
 * - `asleep`: it costs next to nothing.
 */
export type ViewState = "shown" | "working" | "asleep";

export interface Cover extends Rectangle {
  /** Of its corners. */
  radius?: number | undefined;
}

export interface WebView extends WebPage {
  /**
   * In the program's page, from its upper left corner. What of that lies above it, such as an open menu, is
   * `covered`: the page of the web is seen and clicked through a hole in the program's. Its lower corners can
   * be round, as those of a window are.
   */
  place(bounds: Cover, state: ViewState, covered?: readonly Cover[]): void;
  zoom: number;
  muted: boolean;
  readonly audible: boolean;
  background: string;
  /** The event `found` tells what came of it. */
  find(text: string, options?: { backward?: boolean; again?: boolean }): void;
  /** Nothing stays selected. */
  endFind(): void;
}

export interface WebPageEvents {
  /**
   * The page is on its way to another document, or to another part of the same, whoever leads it. Only
   * what the page itself wants can be prevented.
   */
  navigating: CancellableEvent & { address: string; withinDocument: boolean; mainFrame: boolean };
  /** A server sends the main frame elsewhere. */
  redirect: CancellableEvent & { address: string };
  /** The page leads to another program, such as for mail. It stays where it is. */
  outside: { address: string; clicked: boolean };
  /** The main frame shows the document, or the other part of it. */
  committed: { address: string; withinDocument: boolean };
  "dom-ready": undefined;
  loaded: undefined;
  /** Of the main frame. The browser's error number; −3 is a cancelled load. */
  failed: { code: number; address: string };
  loading: { loading: boolean };
  /** The page's process ended. It can be loaded anew. */
  gone: { reason: string };
  title: { title: string };
  /** There is another way back or forward. */
  history: undefined;
  /** In the page's order. */
  icons: { addresses: readonly string[] };
  audible: { audible: boolean };
  found: { active: number; matches: number };
  "full-screen": { fullScreen: boolean };
  /**
   * Keys that a browser may use for itself, and Escape. The page gets them afterwards, but not those that are
   * prevented. Escape can only be prevented while a search marks what it has found.
   */
  key: CancellableEvent & WebKey;
  "context-menu": WebMenuRequest;
  /** Whoever answers first decides; a request without an answer is denied. */
  "window-requested": WindowRequest;
  /** A window that was allowed is there, above the page. */
  popup: { page: WebPage };
  /** The user's own hand is on the page. What is sent through `protocol` doesn't count. */
  "user-input": { type: "mouse" | "key" | "wheel" };
  /** The page asks the user something, and stands still until there is an answer. */
  dialog: PageQuestion;
  destroyed: undefined;
}

export interface WebKey {
  type: "down" | "up";
  key: string;
  code: string;
  ctrl: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
  repeat: boolean;
  /** Part of a word that the user still puts together. */
  composing: boolean;
}

export interface WebMenuRequest extends ContextMenuRequest {
  linkAddress?: string;
  /** Of the picture under the pointer. */
  imageAddress?: string;
}

export interface PageAnswer {
  yes: boolean;
  /** Written in answer to a prompt. */
  text?: string | undefined;
}

/** Whoever has the page decides who answers. A question that nobody takes is answered with no. */
export interface PageQuestion {
  readonly type: "alert" | "confirm" | "prompt";
  readonly message: string;
  /** What the answer to a prompt begins with. */
  readonly suggestion: string;
  /** Resolves with the answer, whoever gives it. */
  readonly settled: Promise<PageAnswer>;
  /**
   * Draws it above the page, where the user sees that. It gets the keyboard if the page has it. Without a name the
   * page's host asks.
   */
  show(asker?: string): void;
  answer(answer: PageAnswer): void;
}

export interface WindowRequest {
  readonly address: string;
  /** As the page wrote them, such as "width=400". */
  readonly features: string;
  /** The user wants it behind the page that is there. */
  readonly background: boolean;
  /** The user has just clicked or pressed a key. */
  readonly clicked: boolean;
  /** Somebody has just done so through `protocol`. */
  readonly driven: boolean;
  answer(answer: "deny" | { popup: { width: number; height: number } }): void;
}

/** The browser's debugging protocol, for one page. One at a time may use it. */
export interface PageProtocol {
  readonly attached: boolean;
  attach(): Promise<void>;
  detach(): void;
  send<Result = unknown>(method: string, params?: Record<string, unknown>): Promise<Result>;
  onEvent(listener: (method: string, params: Record<string, unknown>) => void): Unsubscribe;
}

export type RequestKind =
  | "mainFrame"
  | "subFrame"
  | "stylesheet"
  | "script"
  | "image"
  | "font"
  | "object"
  | "xhr"
  | "ping"
  | "cspReport"
  | "media"
  | "webSocket"
  | "other";

export interface WebRequest {
  /** None for pop-ups that are about to open, and for workers. */
  page?: WebPage;
  url: string;
  kind: RequestKind;
  referrer: string;
  /** The origin that asks. */
  initiator: string;
}

export interface WebDownload {
  /** What the server or the page calls the file. */
  name: string;
  type: string;
  address: string;
}

/** A page that comes from the program, and from no server. */
export interface OwnDocument {
  html: string;
  headers: Readonly<Record<string, string>>;
}

export interface WebSession {
  /** Answers the address in the place of a server, also when its page is loaded anew. */
  serve(address: string, document: OwnDocument): void;
  /** Each request then waits for the judge: without one they are faster. */
  onRequest(judge: (request: WebRequest) => "go" | "cancel" | { redirect: string }): Unsubscribe;
  /** Such as "clipboard-read". Without a judge the answer is no. */
  onPermission(
    judge: (page: WebPage, permission: string, origin: string) => Promise<boolean>,
  ): Unsubscribe;
  /**
   * Gives the path for the file, or `false` if it isn't wanted. Without an answer it goes to the user's folder,
   * under a free name.
   */
  onDownload(
    target: (page: WebPage, download: WebDownload) => string | false | undefined,
  ): Unsubscribe;
  onDownloadEnded(
    listener: (page: WebPage, download: WebDownload & { path: string; completed: boolean }) => void,
  ): Unsubscribe;
  cookies(): Promise<readonly WebCookie[]>;
  removeCookie(cookie: WebCookie): Promise<void>;
  /** Removes all that an origin has stored here, or all of all. */
  clear(origin?: string): Promise<void>;
}

export interface WebCookie {
  name: string;
  domain: string;
  path: string;
  secure: boolean;
}
