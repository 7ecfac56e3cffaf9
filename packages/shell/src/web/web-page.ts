import type { Connection, ProtocolEvent, Session } from "../browser/connection.ts";
import type { ShellWindow } from "../desktop-shell.ts";
import type { FrameMessage, Guest, HostWindow } from "../host/host-window.ts";
import type { KeyPress } from "../in-page/overlay/menu-keys.ts";
import type { FromWeb } from "../in-page/web/messages.ts";
import { cancellableEvent, Listeners } from "../listeners.ts";
import type { EditCommand, PageProtocol, WebKey, WebPage, WebPageEvents } from "../views.ts";
import type { BrowserIdentity } from "./browser-identity.ts";
import { PageFrames, type FramePlace } from "./page-frames.ts";
import { PageKeys } from "./page-keys.ts";
import { OwnProtocol } from "./page-protocol.ts";
import { PageQuestions } from "./page-questions.ts";
import { blobFrom, readResource } from "./page-resources.ts";
import { PageTravel } from "./page-travel.ts";
import { PageWindows, type WantedPopup } from "./page-windows.ts";

export interface PageOptions {
  id: number;
  window: ShellWindow;
  host: HostWindow;
  /** The frame in the host page. */
  frame: number;
  guest: Guest;
  connection: Connection;
  browser: Session;
  profile: string;
  /** Keys that neither the program nor the page took. */
  useKeys(window: ShellWindow, press: KeyPress): void;
  /** Answers whether a page may do something. */
  mayDo(page: FramePage, permission: string, origin: string): Promise<boolean>;
  openPopup(opener: FramePage, popup: WantedPopup): Promise<FramePage>;
  ended(page: FramePage): void;
  identity: BrowserIdentity | undefined;
  /** The frame that has opened a pop-up gets its keyboard back. */
  opener?: number;
}

/** A page of the web in a frame of a window. */
export class FramePage implements WebPage {
  readonly id: number;
  readonly protocol: PageProtocol;
  readonly window: ShellWindow;
  readonly frames: PageFrames;
  readonly session: Session;
  protected readonly options: PageOptions;
  readonly #protocol: OwnProtocol;
  readonly #keys: PageKeys;
  readonly #travel: PageTravel;
  readonly #questions: PageQuestions;
  readonly #windows: PageWindows;
  readonly #events = new Map<string, Listeners<[never]>>();
  readonly #stopFollowing: () => void;
  #title = "";
  #destroyed = false;

  constructor(options: PageOptions) {
    const { id, window, host, connection, browser, guest, identity } = options;
    const { sessionId, targetId } = guest;
    this.options = options;
    this.id = id;
    this.window = window;
    this.session = connection.session((event) => this.#read(event), sessionId);
    this.frames = new PageFrames({
      connection,
      session: this.session,
      mainFrame: targetId,
      media: () => host.media,
      identity,
      onMessage: (message, place) => this.hear(message, place),
    });
    this.#travel = new PageTravel({
      session: this.session,
      mainFrame: targetId,
      emit: (name, event) => this.emit(name, event),
      arrived: (address) => this.#arrived(address),
      settled: () => this.#keys.loadingEnded(),
    });
    this.#questions = new PageQuestions({
      host,
      frame: options.frame,
      ask: (question) => this.emit("dialog", question),
      onInsisting: () => void this.#travel.endIfStuck(),
    });
    this.#windows = new PageWindows({
      host,
      ask: (request) => this.emit("window-requested", request),
      open: (popup) => options.openPopup(this, popup),
      opened: (page) => this.emit("popup", { page }),
    });
    this.#keys = new PageKeys({
      host,
      frame: options.frame,
      // Somebody who works in the page from outside makes it believe to have it always.
      hasFocus: async () =>
        this.#protocol.attached ? this.focused : this.run("document.hasFocus()"),
    });
    this.#stopFollowing = host.onMediaChanged(() => this.frames.showMedia());
    const program = {
      hasIt: () => window.contents.evaluate("document.hasFocus()"),
      countKeys: () => window.contents.evaluate('performance.eventCounts.get("keydown")'),
    };
    this.#protocol = new OwnProtocol({
      connection,
      browser,
      targetId,
      onInput: () => this.#windows.clicked("protocol"),
      returnKeyboard: () => host.keyboard.takeFrom(options.frame),
      withKeyboard: (press) => host.keyboard.lend(options.frame, program, press),
    });
    this.protocol = this.#protocol;
  }

  get profile(): string {
    return this.options.profile;
  }

  /** In the host page. */
  get frame(): number {
    return this.options.frame;
  }

  get host(): HostWindow {
    return this.options.host;
  }

  /** By which the browser knows the page, and its main frame. */
  get guestId(): string {
    return this.options.guest.targetId;
  }

  /** Resolves when nothing can run in the page before our script. A pop-up is on its way by then. */
  async prepare(): Promise<void> {
    await this.frames.prepare(this.options.guest.sessionId);
    await this.#travel.begin();
  }

  get address(): string {
    return this.#travel.address;
  }

  get title(): string {
    return this.#title;
  }

  get loading(): boolean {
    return this.#travel.loading;
  }

  get focused(): boolean {
    return this.host.keyboard.belongsTo(this.options.frame) && this.window.isFocused();
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }

  get canGoBack(): boolean {
    return this.#travel.canGoBack;
  }

  get canGoForward(): boolean {
    return this.#travel.canGoForward;
  }

  async load(address: string): Promise<void> {
    await this.#leave();
    await this.session.send("Page.navigate", { url: address });
  }

  stop(): void {
    this.session.tell("Page.stopLoading");
  }

  reload({ bypassCache = false } = {}): void {
    void this.#reload(bypassCache);
  }

  back(): void {
    if (this.canGoBack) void this.#leave().then(() => this.act("back"));
  }

  forward(): void {
    if (this.canGoForward) void this.#leave().then(() => this.act("forward"));
  }

  focus(): void {
    this.host.keyboard.giveTo(this.options.frame);
  }

  async run(script: string, { world, allFrames = false }: Parameters<WebPage["run"]>[1] = {}) {
    const name = world === "page" ? undefined : `world-${world ?? 0}`;
    return allFrames
      ? this.frames.evaluateEverywhere(script, name)
      : this.frames.evaluate(script, name);
  }

  /** What a layer calls important wins against all that is in none. */
  async addStyle(css: string): Promise<void> {
    await this.run(`(() => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(${JSON.stringify(`@layer zundra {\n${css}\n}`)});
      document.adoptedStyleSheets.push(sheet);
    })()`);
  }

  async capture(type: "png" | "jpeg", limitMs: number): Promise<Uint8Array | undefined> {
    const picture = this.session
      .send<{ data: string }>("Page.captureScreenshot", {
        format: type,
        ...(type === "jpeg" && { quality: 88 }),
      })
      .then(({ data }) => Buffer.from(data, "base64"))
      .catch(() => undefined);
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<undefined>((resolve) => {
      timer = setTimeout(() => resolve(undefined), limitMs);
    });
    try {
      return await Promise.race([picture, late]);
    } finally {
      clearTimeout(timer);
    }
  }

  edit(command: EditCommand): void {
    const press = { type: "rawKeyDown", commands: [command] };
    this.session.tell("Input.dispatchKeyEvent", press);
  }

  async download(address: string): Promise<void> {
    const file = blobFrom(await readResource(this.session, this.guestId, address));
    const name = decodeURIComponent(new URL(address).pathname.split("/").pop() ?? "");
    await this.run(`(() => {
      const href = URL.createObjectURL(${file});
      Object.assign(document.createElement("a"), { href, download: ${JSON.stringify(name)} }).click();
    })()`);
  }

  async copyImageAt(x: number, y: number): Promise<void> {
    const address = await this.run(
      `document.elementsFromPoint(${x}, ${y}).find((node) => node.localName === "img")?.currentSrc`,
    );
    if (typeof address !== "string") throw new Error("There is no picture.");
    const file = blobFrom(await readResource(this.session, this.guestId, address));
    await this.run(`(async () => {
      const image = Object.assign(new Image(), { src: URL.createObjectURL(${file}) });
      await image.decode();
      const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
      canvas.getContext("2d").drawImage(image, 0, 0);
      const png = await canvas.convertToBlob({ type: "image/png" });
      await navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
    })()`);
  }

  close(): void {
    if (this.#destroyed) return;
    this.host.remove(this.options.frame, this.options.opener);
    this.end();
  }

  on<Name extends keyof WebPageEvents>(
    event: Name,
    listener: (event: WebPageEvents[Name]) => void,
  ): () => void {
    let listeners = this.#events.get(event);
    if (!listeners) this.#events.set(event, (listeners = new Listeners<[never]>()));
    return listeners.add(listener);
  }

  /** Removes what all pages of the profile have stored. */
  clearProfile(): Promise<void> {
    return this.options.host.call("clear", this.options.frame);
  }

  /** The frame is gone, or its window, or the browser. */
  end(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#stopFollowing();
    this.#keys.end();
    this.#windows.end();
    this.#protocol.detach();
    this.frames.end();
    this.options.connection.forget(this.options.guest.sessionId);
    this.options.ended(this);
    this.emit("destroyed", undefined);
  }

  /**
   * Whether a document may be loaded in one of the page's frames. The request for it waits for the
   * answer.
   */
  mayLoad(address: string, frameId: string, isRedirect: boolean): boolean {
    if (frameId !== this.options.guest.targetId) return true;
    return this.#travel.mayLoad(address, isRedirect);
  }

  popupCame(targetId: string): void {
    this.#windows.pageCame(targetId);
  }

  /** It was refused, say. */
  popupWent(targetId: string): void {
    this.#windows.pageWent(targetId);
  }

  /** Without it the browser would use keys itself until the next document is drawn. */
  async keepKeys(): Promise<void> {
    if (this.focused) await this.#keys.keep();
  }

  /** What the host page tells of the frame. */
  observe(message: FrameMessage): void {
    switch (message.type) {
      case "permission":
        void this.options
          .mayDo(this, message.permission, message.origin)
          .catch(() => false)
          .then((may) => this.options.host.tell("answer", message.question, may));
        break;
      case "window":
        this.#windows.ask(message);
        break;
      case "dialog":
        this.#questions.ask(message);
        break;
      case "answered":
        this.#questions.answered(message.question, message);
        break;
      case "key":
        if (this.#offerKey(message.key)) this.#useKeys(message.press);
        break;
      case "load-failed":
        this.emit("failed", { code: message.code, address: message.address });
        break;
      case "closed":
        this.close();
        break;
    }
  }

  /** Nobody sees the page, nor what it has opened. */
  leaveKeyboard(): void {
    this.host.keyboard.leave(this.options.frame);
    for (const popup of this.#windows.popups) popup.leaveKeyboard();
  }

  protected emit<Name extends keyof WebPageEvents>(name: Name, event: WebPageEvents[Name]): void {
    (this.#events.get(name) as Listeners<[WebPageEvents[Name]]> | undefined)?.emit(event);
  }

  protected act(name: "reload" | "back" | "forward"): void {
    this.options.host.tell("act", this.options.frame, { name });
  }

  protected hear(message: FromWeb, place: FramePlace): void {
    switch (message.type) {
      case "title":
        if (!place.isMain) break;
        this.#title = message.title;
        this.emit("title", { title: message.title });
        break;
      case "icons":
        if (place.isMain) this.emit("icons", { addresses: message.addresses });
        break;
      case "full-screen":
        if (place.isMain) this.emit("full-screen", { fullScreen: message.fullScreen });
        break;
      case "focus-changed":
        void this.#keys.check();
        break;
      case "drawn":
        if (place.isMain) this.#keys.documentDrawn();
        break;
      case "input":
        if (this.#protocol.sendsInput) break;
        this.#windows.clicked("user");
        this.#questions.hear();
        if (message.by !== "wheel") this.host.keyboard.enter(this.options.frame);
        this.emit("user-input", { type: message.by });
        break;
      case "outside":
        this.emit("outside", { address: message.address, clicked: this.#windows.useClick() });
        break;
      case "key":
        if (this.#offerKey(message.key) && message.isHeld) {
          this.frames.tell("giveKey", [message.id], place);
        }
        break;
      case "unused-key":
        this.#useKeys(message.press);
        break;
      case "menu":
        this.emit("context-menu", message.request);
        break;
    }
  }

  /** Whether the page may have it. */
  #offerKey(key: WebKey): boolean {
    const event = Object.assign(cancellableEvent(), key);
    this.emit("key", event);
    if (event.defaultPrevented) this.host.keyboard.callProgram();
    return !event.defaultPrevented;
  }

  #useKeys(press: KeyPress): void {
    this.host.keyboard.callProgram();
    this.options.useKeys(this.window, press);
  }

  async #reload(bypassCache: boolean): Promise<void> {
    await this.#leave();
    if (bypassCache) await this.#bypassCache().catch(() => {});
    this.act("reload");
  }

  /** Until the next document is there. */
  async #bypassCache(): Promise<void> {
    await this.session.send("Network.enable");
    await this.session.send("Network.setCacheDisabled", { cacheDisabled: true });
    const stop = this.on("loading", ({ loading }) => {
      if (loading) return;
      stop();
      // What it has set ends with it.
      this.session.tell("Network.disable");
    });
  }

  /** The user wants another document. */
  async #leave(): Promise<void> {
    this.#questions.silence();
    await this.#travel.endIfStuck();
  }

  #arrived(address: string): void {
    this.#keys.documentCame();
    this.#questions.hear();
    this.#windows.documentCame();
    this.host.tell("setAddress", this.options.frame, address);
  }

  #read(event: ProtocolEvent): void {
    const { method, params } = event;
    this.frames.read(event);
    if (method === "Page.downloadWillBegin" && params.frameId === this.guestId) {
      this.#keys.downloadBegan();
    }
    if (method === "Inspector.targetCrashed") {
      this.options.connection.abandon(this.options.guest.sessionId);
      // The browser would end with an answer.
      this.#questions.forget();
      this.#keys.giveBack();
    }
    this.#travel.read(event);
    if (method === "Inspector.targetCrashed") this.emit("gone", { reason: "crashed" });
  }
}
