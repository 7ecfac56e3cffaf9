import { setTimeout as sleep } from "node:timers/promises";
import type { Connection, ProtocolEvent, Session } from "../browser/connection.ts";
import type { ShellWindow } from "../desktop-shell.ts";
import type { FrameMessage, Guest, HostWindow } from "../host/host-window.ts";
import type { WindowQuestion } from "../in-page/host/messages.ts";
import type { KeyPress } from "../in-page/overlay/menu-keys.ts";
import type { FromWeb } from "../in-page/web/messages.ts";
import { cancellableEvent, Listeners } from "../listeners.ts";
import type { EditCommand, PageProtocol, WebPage, WebPageEvents, WindowRequest } from "../views.ts";
import type { BrowserIdentity } from "./browser-identity.ts";
import { PageFrames, type FramePlace } from "./page-frames.ts";
import { PageKeys } from "./page-keys.ts";
import { OwnProtocol } from "./page-protocol.ts";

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
}

/** A window that a page wants, and may have. */
export interface WantedPopup {
  question: number;
  size: { width: number; height: number };
  /** Its page, if it is there already. */
  targetId: string | undefined;
}

interface NavigatedFrame {
  id: string;
  url: string;
  urlFragment?: string;
  unreachableUrl?: string;
  parentId?: string;
}

/** How long after the user's click or key a page may open windows, in milliseconds. */
const activeTime = 1000;

/** A page that doesn't answer for so long, in milliseconds, is given up when its user wants another. */
const stuckTime = 3000;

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
  readonly #events = new Map<string, Listeners<[never]>>();
  readonly #popups = new Set<FramePage>();
  /** Pages that this one has opened, until it asks whether they may have a window. */
  readonly #arriving: string[] = [];
  readonly #stopFollowing: () => void;
  /** Where the page must not go, since somebody minds. */
  #forbidden: string | undefined;
  #address = "";
  #title = "";
  #loading = false;
  #destroyed = false;
  /** Nothing but the empty page was there yet. */
  #isFirst = true;
  /** The first page is on its way. */
  #isNew = true;
  /** Its process has ended, and no other document has come. */
  #isGone = false;
  #back = false;
  #forward = false;
  #lastInput = -Infinity;
  /** Since then it has asked the user something. */
  #hasAsked = false;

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
    this.#keys = new PageKeys({
      host,
      frame: options.frame,
      hasFocus: () => this.run("document.hasFocus()"),
      onMoved: (focused) => this.emit("focus", { focused }),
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
      holdKeyboard: () => host.holdKeyboard(options.frame),
      withKeyboard: (press) => host.lendKeyboard(options.frame, program, press),
    });
    this.protocol = this.#protocol;
  }

  get profile(): string {
    return this.options.profile;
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
    const { sessionId, targetId } = this.options.guest;
    await this.frames.prepare(sessionId);
    const { frameTree } = await this.session.send<{ frameTree: { frame: NavigatedFrame } }>(
      "Page.getFrameTree",
    );
    if (this.#isFirst) this.#arrived({ ...frameTree.frame, id: targetId });
  }

  get address(): string {
    return this.#address;
  }

  get title(): string {
    return this.#title;
  }

  get loading(): boolean {
    return this.#loading;
  }

  get focused(): boolean {
    return this.#keys.focused && this.window.isFocused();
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }

  get canGoBack(): boolean {
    return this.#back;
  }

  get canGoForward(): boolean {
    return this.#forward;
  }

  async load(address: string): Promise<void> {
    await this.#endIfStuck();
    await this.session.send("Page.navigate", { url: address });
  }

  stop(): void {
    this.session.tell("Page.stopLoading");
  }

  reload(): void {
    void this.#endIfStuck().then(() => this.act("reload"));
  }

  back(): void {
    if (this.#back) void this.#endIfStuck().then(() => this.act("back"));
  }

  forward(): void {
    if (this.#forward) void this.#endIfStuck().then(() => this.act("forward"));
  }

  focus(): void {
    this.act("focus");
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

  download(address: string): void {
    const link = `Object.assign(document.createElement("a"), {
      href: ${JSON.stringify(address)}, download: "" }).click()`;
    this.run(link).catch(() => {});
  }

  async copyImageAt(x: number, y: number): Promise<void> {
    await this.run(`(async () => {
      const image = document.elementsFromPoint(${x}, ${y}).find((node) => node.localName === "img");
      if (!image) throw new Error("There is no picture.");
      const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
      const drawn = await createImageBitmap(await (await fetch(image.currentSrc)).blob());
      canvas.getContext("2d").drawImage(drawn, 0, 0);
      const png = await canvas.convertToBlob({ type: "image/png" });
      await navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
    })()`);
  }

  close(): void {
    if (this.#destroyed) return;
    this.options.host.remove(this.options.frame);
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
    for (const popup of this.#popups) popup.close();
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
    if (isRedirect) {
      const event = Object.assign(cancellableEvent(), { address });
      this.emit("redirect", event);
      return !event.defaultPrevented;
    }
    const isForbidden = this.#forbidden === address;
    this.#forbidden = undefined;
    return !isForbidden;
  }

  popupCame(targetId: string): void {
    this.#arriving.push(targetId);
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
        this.#askForWindow(message);
        break;
      case "dialog":
        void this.#showQuestion(message);
        break;
      case "key": {
        const event = Object.assign(cancellableEvent(), message.key);
        this.emit("key", event);
        if (!event.defaultPrevented) this.options.useKeys(this.window, message.press);
        break;
      }
      case "insists":
        this.session.tell("Page.crash");
        break;
      case "load-failed":
        this.emit("failed", { code: message.code, address: message.address });
        break;
      case "closed":
        this.close();
        break;
    }
  }

  protected emit<Name extends keyof WebPageEvents>(name: Name, event: WebPageEvents[Name]): void {
    (this.#events.get(name) as Listeners<[WebPageEvents[Name]]> | undefined)?.emit(event);
  }

  protected act(name: "reload" | "back" | "forward" | "focus"): void {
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
      case "found":
        if (place.isMain) this.emit("found", { active: message.active, matches: message.matches });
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
        this.#lastInput = performance.now();
        if (this.#hasAsked) this.options.host.tell("wasUsed", this.options.frame);
        this.#hasAsked = false;
        this.emit("user-input", { type: message.by });
        break;
      case "outside":
        this.emit("outside", { address: message.address, clicked: this.#useClick() });
        break;
      case "key": {
        const event = Object.assign(cancellableEvent(), message.key);
        this.emit("key", event);
        if (message.isHeld && !event.defaultPrevented) {
          this.frames.tell("giveKey", [message.id], place);
        }
        break;
      }
      case "unused-key":
        this.options.useKeys(this.window, message.press);
        break;
      case "menu":
        this.emit("context-menu", message.request);
        break;
    }
  }

  /** Tells of it once the user's keys answer it. */
  async #showQuestion({ kind, message }: Extract<FrameMessage, { type: "dialog" }>): Promise<void> {
    const { host, frame } = this.options;
    this.#hasAsked = true;
    if (this.#keys.focused || performance.now() - this.#lastInput < activeTime) {
      await host.call("focusQuestion", frame).catch(() => {});
    }
    this.emit("dialog", { type: kind, message });
  }

  /** Whether the user has just clicked or pressed a key. One click opens one window. */
  #useClick(): boolean {
    const clicked = performance.now() - this.#lastInput < activeTime;
    this.#lastInput = -Infinity;
    return clicked;
  }

  /** Where a script runs without end, no other document would come in the place of its own. */
  async #endIfStuck(): Promise<void> {
    if (this.#isFirst || this.#isGone) return;
    if (this.#hasAsked) this.options.host.tell("dismiss", this.options.frame);
    const answer = this.session.send("Runtime.evaluate", { expression: "0" }).then(
      () => true,
      () => true,
    );
    const late = sleep(stuckTime, false, { ref: false });
    if (await Promise.race([answer, late])) return;
    const gone = new Promise<void>((resolve) => {
      const stop = this.on("gone", () => resolve(stop()));
    });
    this.session.tell("Page.crash");
    await Promise.race([gone, sleep(stuckTime, undefined, { ref: false })]);
  }

  #askForWindow({ question, address, disposition, width, height }: WindowQuestion): void {
    const { host } = this.options;
    const targetId = this.#arriving.shift();
    let isAnswered = false;
    const answer: WindowRequest["answer"] = (answer) => {
      if (isAnswered) return;
      isAnswered = true;
      if (answer === "deny") host.tell("answer", question, false);
      else void this.#openPopup({ question, size: answer.popup, targetId });
    };
    this.emit("window-requested", {
      address,
      features: width > 0 && height > 0 ? `width=${width},height=${height}` : "",
      background: disposition === "new_background_tab",
      clicked: this.#useClick(),
      answer,
    });
    answer("deny");
  }

  async #openPopup(popup: WantedPopup): Promise<void> {
    try {
      const page = await this.options.openPopup(this, popup);
      this.#popups.add(page);
      page.on("destroyed", () => this.#popups.delete(page));
      if (this.#destroyed) page.close();
      else this.emit("popup", { page });
    } catch {
      // The page has gone, or no longer wants it.
      this.options.host.tell("answer", popup.question, false);
    }
  }

  #read(event: ProtocolEvent): void {
    const { method, params } = event;
    const isMainFrame = params.frameId === this.options.guest.targetId;
    this.frames.read(event);
    switch (method) {
      case "Page.frameStartedNavigating":
        this.#leaves(String(params.url), params.navigationType === "sameDocument", isMainFrame);
        break;
      case "Page.frameNavigated":
        this.#arrived(params.frame as NavigatedFrame);
        break;
      case "Page.navigatedWithinDocument":
        if (!isMainFrame) break;
        this.#address = String(params.url);
        this.emit("committed", { address: this.#address, withinDocument: true });
        void this.#readHistory();
        break;
      case "Page.domContentEventFired":
        void this.#readHistory();
        if (!this.#isFirst) this.emit("dom-ready", undefined);
        break;
      case "Page.loadEventFired":
        if (!this.#isFirst) this.emit("loaded", undefined);
        break;
      case "Page.downloadWillBegin":
        if (isMainFrame) this.#keys.downloadBegan();
        break;
      case "Page.frameStartedLoading":
      case "Page.frameStoppedLoading":
        if (isMainFrame && !this.#isFirst) void this.#followLoading(method);
        break;
      case "Inspector.targetCrashed":
        this.options.connection.abandon(this.options.guest.sessionId);
        this.#isGone = true;
        this.#keys.giveBack();
        this.#load(false);
        this.emit("gone", { reason: "crashed" });
        break;
    }
  }

  #leaves(address: string, withinDocument: boolean, mainFrame: boolean): void {
    if (address === "about:blank" && this.#isFirst) return;
    const event = Object.assign(cancellableEvent(), { address, withinDocument, mainFrame });
    this.emit("navigating", event);
    if (!mainFrame || withinDocument) return;
    this.#forbidden = event.defaultPrevented ? address : undefined;
    if (!event.defaultPrevented && this.#isFirst) this.#load(true);
  }

  #arrived({ id, url, urlFragment = "", unreachableUrl }: NavigatedFrame): void {
    if (id !== this.options.guest.targetId) return;
    if (this.#isFirst && url === "about:blank") return;
    this.#isFirst = false;
    this.#isGone = false;
    this.#keys.documentCame();
    this.#address = unreachableUrl ?? url + urlFragment;
    this.options.host.tell("setAddress", this.options.frame, this.#address);
    if (unreachableUrl === undefined) {
      this.emit("committed", { address: this.#address, withinDocument: false });
    }
    void this.#readHistory();
  }

  /** Whoever hears that a page is there wants to know where its user can go. */
  async #followLoading(method: string): Promise<void> {
    if (method === "Page.frameStoppedLoading") {
      // The empty page that the frame began with is nowhere to go back to.
      if (this.#isNew) this.session.tell("Page.resetNavigationHistory");
      this.#isNew = false;
      await this.#readHistory();
      this.#keys.loadingEnded();
    }
    this.#load(method === "Page.frameStartedLoading");
  }

  #load(loading: boolean): void {
    if (this.#loading === loading) return;
    this.#loading = loading;
    this.emit("loading", { loading });
  }

  async #readHistory(): Promise<void> {
    const history = await this.session
      .send<{ currentIndex: number; entries: unknown[] }>("Page.getNavigationHistory")
      .catch(() => undefined);
    if (!history || this.#isNew) return;
    const back = history.currentIndex > 0;
    const forward = history.currentIndex < history.entries.length - 1;
    if (back === this.#back && forward === this.#forward) return;
    this.#back = back;
    this.#forward = forward;
    this.emit("history", undefined);
  }
}
