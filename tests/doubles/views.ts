import type { CancellableEvent, Rectangle, ShellWindow } from "@zundra/shell/desktop-shell";
import { cancellableEvent, Listeners } from "@zundra/shell/listeners";
import type {
  EditCommand,
  OwnDocument,
  PageProtocol,
  ViewOptions,
  Views,
  ViewState,
  WebCookie,
  WebKey,
  WebPage,
  WebPageEvents,
  WebRequest,
  WebSession,
  WebView,
  WindowRequest,
} from "@zundra/shell/views";

/** How an address answers. Every other one shows an empty page at once. */
export interface FakeSite {
  title?: string;
  /** `silent` never answers, and `slow` shows a page that never ends loading. */
  answers?: "silent" | "slow" | "fails" | "downloads";
}

let lastId = 0;

/** A page of the web. The test raises what its user or its scripts do, through `emit` and the methods below. */
export class FakeWebPage implements WebPage {
  readonly id = ++lastId;
  readonly sites: Map<string, FakeSite>;
  readonly #events = new Map<string, Listeners<[never]>>();
  readonly #history: string[] = [];
  #at = -1;
  address = "";
  title = "";
  loading = false;
  focused = false;
  destroyed = false;
  /** What was done to it, such as "reload". */
  readonly done: string[] = [];
  readonly scripts: { script: string; world?: "page" | number | undefined }[] = [];
  readonly styles: string[] = [];
  /** What a script evaluates to. */
  answer: (script: string) => unknown = () => undefined;
  picture: Uint8Array | undefined = Uint8Array.of(1, 2, 3);
  readonly protocol: PageProtocol = {
    attached: false,
    attach: async () => {},
    detach: () => {},
    send: async <Result>() => ({}) as Result,
    onEvent: () => () => {},
  };

  constructor(sites: Map<string, FakeSite>) {
    this.sites = sites;
  }

  get canGoBack(): boolean {
    return this.#at > 0;
  }

  get canGoForward(): boolean {
    return this.#at < this.#history.length - 1;
  }

  async load(address: string): Promise<void> {
    if (!this.#go(address)) return;
    this.#history.splice(this.#at + 1, Infinity, address);
    this.#at += 1;
  }

  stop = () => void this.done.push("stop");
  focus = () => void this.done.push("focus");
  edit = (command: EditCommand) => void this.done.push(command);
  download = async (address: string) => void this.done.push(`download ${address}`);
  copyImageAt = async (x: number, y: number) => void this.done.push(`copy image ${x} ${y}`);

  reload({ bypassCache = false } = {}): void {
    this.done.push(bypassCache ? "reload bypassing the cache" : "reload");
    this.#go(this.address);
  }

  back(): void {
    this.#at -= 1;
    this.#go(this.#history[this.#at] ?? "");
  }

  forward(): void {
    this.#at += 1;
    this.#go(this.#history[this.#at] ?? "");
  }

  async run(script: string, { world }: { world?: "page" | number } = {}): Promise<unknown> {
    this.scripts.push({ script, world });
    return this.answer(script);
  }

  async addStyle(css: string): Promise<void> {
    this.styles.push(css);
  }

  capture = async () => this.picture;

  close(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.emit("destroyed", undefined);
  }

  on<Name extends keyof WebPageEvents>(
    event: Name,
    listener: (event: WebPageEvents[Name]) => void,
  ): () => void {
    let listeners = this.#events.get(event);
    if (!listeners) this.#events.set(event, (listeners = new Listeners<[never]>()));
    return listeners.add(listener);
  }

  emit<Name extends keyof WebPageEvents>(name: Name, event: WebPageEvents[Name]): void {
    (this.#events.get(name) as Listeners<[WebPageEvents[Name]]> | undefined)?.emit(event);
  }

  /** The page itself wants to go there. Gives whether it may. */
  follow(address: string): boolean {
    return this.#go(address);
  }

  /** Gives whether the page gets the key. */
  press(key: string, held: Partial<WebKey> = {}): boolean {
    const event: CancellableEvent & WebKey = Object.assign(cancellableEvent(), {
      type: "down" as const,
      key,
      code: "",
      ctrl: false,
      shift: false,
      alt: false,
      meta: false,
      repeat: false,
      composing: false,
      ...held,
    });
    this.emit("user-input", { type: "key" });
    this.emit("key", event);
    return !event.defaultPrevented;
  }

  /** The page wants a window; gives what it gets. */
  wantWindow(
    address: string,
    request: Partial<Omit<WindowRequest, "address" | "answer">> = {},
  ): FakeWebPage | undefined {
    let popup: FakeWebPage | undefined;
    this.emit("window-requested", {
      address,
      features: "",
      background: false,
      clicked: true,
      driven: false,
      ...request,
      answer: (answer) => {
        if (answer !== "deny") popup ??= new FakeWebPage(this.sites);
      },
    });
    if (popup) {
      this.emit("popup", { page: popup });
      void popup.load(address);
    }
    return popup;
  }

  #go(address: string): boolean {
    const event = Object.assign(cancellableEvent(), {
      address,
      withinDocument: false,
      mainFrame: true,
    });
    this.emit("navigating", event);
    if (event.defaultPrevented) return false;
    const { title = "", answers } = this.sites.get(address) ?? {};
    this.#load(true);
    if (answers === "silent") return true;
    if (answers === "fails" || answers === "downloads") {
      this.emit("failed", { code: answers === "fails" ? -105 : -3, address });
      this.#load(false);
      return true;
    }
    this.address = address;
    this.emit("committed", { address, withinDocument: false });
    this.title = title;
    this.emit("title", { title });
    if (answers === "slow") return true;
    this.emit("dom-ready", undefined);
    this.emit("loaded", undefined);
    this.#load(false);
    return true;
  }

  #load(loading: boolean): void {
    this.loading = loading;
    this.emit("loading", { loading });
  }
}

export class FakeWebView extends FakeWebPage implements WebView {
  zoom = 1;
  muted = false;
  audible = false;
  background: string;
  readonly window: ShellWindow;
  readonly options: ViewOptions;
  placed: { bounds: Rectangle; state: ViewState; covered: readonly Rectangle[] } | undefined;
  searched: string | undefined;

  constructor(sites: Map<string, FakeSite>, window: ShellWindow, options: ViewOptions) {
    super(sites);
    this.window = window;
    this.options = options;
    this.background = options.background;
    window.on("closed", () => this.close());
  }

  place(bounds: Rectangle, state: ViewState, covered: readonly Rectangle[] = []): void {
    this.placed = { bounds, state, covered };
  }

  find = (text: string) => void (this.searched = text);
  endFind = () => void (this.searched = undefined);

  play(audible: boolean): void {
    this.audible = audible;
    this.emit("audible", { audible });
  }
}

type Judge<Name extends "onRequest" | "onPermission" | "onDownload"> = Parameters<
  WebSession[Name]
>[0];

export class FakeWebSession implements WebSession {
  #request: Judge<"onRequest"> | undefined;
  #permission: Judge<"onPermission"> | undefined;
  #download: Judge<"onDownload"> | undefined;
  #downloadEnded: Parameters<WebSession["onDownloadEnded"]>[0] | undefined;
  kept: WebCookie[] = [];
  readonly cleared: (string | undefined)[] = [];
  /** By their addresses. */
  readonly documents = new Map<string, OwnDocument>();

  serve(address: string, document: OwnDocument): void {
    this.documents.set(address, document);
  }

  onRequest(judge: Judge<"onRequest">) {
    this.#request = judge;
    return () => void (this.#request = undefined);
  }

  onPermission(judge: Judge<"onPermission">) {
    this.#permission = judge;
    return () => void (this.#permission = undefined);
  }

  onDownload(target: Judge<"onDownload">) {
    this.#download = target;
    return () => void (this.#download = undefined);
  }

  onDownloadEnded(listener: Parameters<WebSession["onDownloadEnded"]>[0]) {
    this.#downloadEnded = listener;
    return () => void (this.#downloadEnded = undefined);
  }

  cookies = async () => this.kept;
  removeCookie = async (cookie: WebCookie) => {
    this.kept = this.kept.filter((kept) => kept !== cookie);
  };
  clear = async (origin?: string) => {
    this.cleared.push(origin);
    if (origin === undefined) this.kept = [];
  };

  /** What becomes of a request; nothing when nobody judges any. */
  request(request: Partial<WebRequest> & { url: string }) {
    return this.#request?.({ kind: "script", referrer: "", initiator: "", ...request });
  }

  mayDo = async (page: WebPage, permission: string, origin: string) =>
    (await this.#permission?.(page, permission, origin)) ?? false;

  /** Where the file goes; `false` when it isn't wanted. */
  save = (page: WebPage, address: string) =>
    this.#download?.(page, { name: "file", type: "", address });

  /** It lies there. */
  saved = (page: WebPage, path: string) =>
    this.#downloadEnded?.(page, { name: "file", type: "", address: "", path, completed: true });
}

/** Windows that hold pages of the web, without a browser. `sites` tells how addresses answer. */
export function fakeViews() {
  const sites = new Map<string, FakeSite>();
  const views: FakeWebView[] = [];
  const session = new FakeWebSession();
  const double = {
    async create(window: ShellWindow, options: ViewOptions) {
      const view = new FakeWebView(sites, window, options);
      views.push(view);
      return view;
    },
    session: () => session,
  } satisfies Views;
  return { views: double, sites, session, opened: views };
}

export type FakeViews = ReturnType<typeof fakeViews>;
