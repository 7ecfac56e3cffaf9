import type { EventArguments, EventChannel } from "@zundra/protocol/page-api/types";
import type { BrowserTabState } from "@zundra/protocol/records/browser";
import type {
  Cover,
  PageQuestion,
  WebDownload,
  WebMenuRequest,
  WebPage,
  WebView,
  WindowRequest,
} from "@zundra/shell/views";
import type { Clock } from "@zundra/system/clock";
import type { OpenWindow } from "../open-windows.ts";
import { webAddress } from "./browser-address.ts";
import type { BrowserZooms } from "./browser-zooms.ts";
import { FileAllowance } from "./file-allowance.ts";
import { firstPaint, isolatedWorld } from "./page-scripts.ts";
import type { PageDress } from "./page-dress.ts";
import { TabZoom } from "./tab-zoom.ts";

/** Where its window wants a tab. */
export interface TabPlace {
  bounds: Cover;
  visible: boolean;
  covered: readonly Cover[];
}

/** What tabs share. */
export interface TabSurroundings {
  readonly clock: Clock;
  readonly dress: PageDress;
  readonly zooms: BrowserZooms;
  /** After that long a page that doesn't answer has failed, in milliseconds. */
  readonly loadTimeoutMs: number;
  /** So long a tab lives that nobody sees; 0 lets it live on. */
  readonly idleTtlMs: number;
  /** Tells the page of a window something. */
  readonly tell: <Channel extends EventChannel>(
    owner: OpenWindow,
    channel: Channel,
    ...payload: EventArguments<Channel>
  ) => void;
  /** A page is there in which somebody may be signed in. */
  readonly onAccountPage: (page: WebPage) => void;
  readonly onContextMenu: (tab: BrowserTab, request: WebMenuRequest) => void;
  /** The user has clicked an address to write to. */
  readonly openMail: (address: string) => void;
  /** Nobody has seen the tab for long. */
  readonly onIdle: (tab: BrowserTab) => void;
}

export interface TabOptions {
  id: string;
  owner: OpenWindow;
  view: WebView;
  /** Opened for an agent, behind what the user sees. */
  automation: boolean;
  /** An agent wrote its page, which its user knows by this name. */
  madeAs?: string;
}

const desktopSize = { x: 0, y: 0, width: 1280, height: 800 };
/** Pages may change their titles and icons as often as they like. */
const publishPauseMs = 80;
/** An end of loading comes before the document when one load takes the place of another. */
const settleMs = 300;

const focusLimitMs = 1500;
const popupLimitMs = 3000;

const nothingFound = { active: false, query: "", activeMatchOrdinal: 0, matches: 0 };

/** One page of the web beside a chat, and how its window shows it. */
export class BrowserTab {
  readonly id: string;
  readonly owner: OpenWindow;
  readonly view: WebView;
  readonly zoom: TabZoom;
  readonly madeAs: string | undefined;
  readonly popups = new Set<WebPage>();
  readonly files = new FileAllowance();
  /** Where the files of an agent's page go. */
  saveTo: ((download: WebDownload) => string) | undefined;
  /** Answers what the page asks while an agent works in it. */
  takeQuestion: ((question: PageQuestion) => void) | undefined;
  /** Whose agent has opened it. */
  chatId: string | undefined;
  /** Answers where the page leads to, if others than the browser's own rules say so. */
  takeWindow: ((request: WindowRequest) => void) | undefined;
  scriptFailed = false;
  /** What it was opened for. */
  source = "";
  favicon: string | undefined;
  isFullScreen = false;
  /** Counts documents, and attempts to get one: what was asked of an older one no longer matters. */
  navigation = 0;
  find: NonNullable<BrowserTabState["find"]> = nothingFound;
  readonly #with: TabSurroundings;
  #automation: boolean;
  #visible = false;
  #bounds: Cover = desktopSize;
  #covered: readonly Cover[] = [];
  /** Where it is on the way to, or didn't arrive. */
  #attempted: string | undefined;
  #committed = false;
  #ready = false;
  #hasDocument = false;
  #error: string | undefined;
  #blocked = 0;
  /** The user has written something into the page. */
  #typed = false;
  #mutedOnHide = false;
  #cancelLoad = () => {};
  #cancelPublish: (() => void) | undefined;
  #cancelIdle: (() => void) | undefined;
  #cancelFocus: (() => void) | undefined;
  #cancelPopup: (() => void) | undefined;

  constructor({ id, owner, view, automation, madeAs }: TabOptions, surroundings: TabSurroundings) {
    this.id = id;
    this.owner = owner;
    this.view = view;
    this.#automation = automation;
    this.madeAs = madeAs;
    this.#with = surroundings;
    this.zoom = new TabZoom(this, surroundings.zooms, surroundings.clock);
  }

  /** Of the document that is there, or else of the one that was asked for. */
  get address(): string {
    return this.view.address || this.source;
  }

  /** The page that its requests belong to. */
  get topAddress(): string {
    return this.view.address || (this.#attempted ?? this.source);
  }

  /** Of its place in the window. */
  get width(): number {
    return this.#bounds.width;
  }

  /** Another one makes places on older pictures of the page wrong. */
  get viewSize(): string {
    const { width, height } = this.#viewBounds;
    return `${width} ${height} ${this.view.zoom}`;
  }

  get shownAt(): TabPlace | undefined {
    if (!this.#visible) return undefined;
    return { bounds: this.#bounds, visible: true, covered: this.#covered };
  }

  get visible(): boolean {
    return this.#visible;
  }

  get automation(): boolean {
    return this.#automation;
  }

  get failed(): boolean {
    return this.#error !== undefined;
  }

  /** On its way to a document. */
  get loading(): boolean {
    return !this.#ready && !this.failed;
  }

  get hasDocument(): boolean {
    return this.#hasDocument;
  }

  /** Its user would lose something with it. */
  get isKept(): boolean {
    return this.#typed || (this.view.audible && !this.view.muted);
  }

  get isMeasurable(): boolean {
    return !this.#automation && this.#hasDocument && !this.failed && !this.view.destroyed;
  }

  get state(): BrowserTabState {
    const { view, zoom, favicon, find } = this;
    const url = (this.failed && this.#attempted) || this.address;
    return {
      id: this.id,
      url,
      automation: this.#automation,
      title: view.title,
      loading: this.loading,
      hasDocument: this.#hasDocument,
      canGoBack: view.canGoBack,
      canGoForward: view.canGoForward,
      ...(favicon && { favicon }),
      audible: view.audible,
      muted: view.muted,
      zoomFactor: zoom.factor,
      ...(zoom.overflows && !this.failed && { hasHorizontalOverflow: true }),
      ...(find.active && { find: { ...find } }),
      shield: this.#with.dress.shield.stateForUrl(url, this.#blocked),
      ...(this.#error !== undefined && { error: this.#error }),
      ...(this.scriptFailed && { scriptFailed: true }),
      ...(this.chatId !== undefined && { chatId: this.chatId }),
    };
  }

  publish(): BrowserTabState {
    this.#cancelPublish?.();
    this.#cancelPublish = undefined;
    const { state } = this;
    this.#with.tell(this.owner, "browser:state", state);
    return state;
  }

  /** For what may come in floods. */
  publishSoon(): void {
    this.#cancelPublish ??= this.#with.clock.after(publishPauseMs, () => this.publish());
  }

  /** Goes to the address. What comes of it, the state tells. */
  load(address: string): void {
    this.files.opened();
    this.begin(address);
    this.view.load(address).catch(() => {});
  }

  reload(options?: { bypassCache: boolean }): void {
    const { address } = this.view;
    const target = (this.failed && this.#attempted) || this.address;
    this.begin(target);
    this.publish();
    if (address && address === target) this.view.reload(options);
    else this.view.load(target).catch(() => {});
  }

  stop(): void {
    this.view.stop();
    if (this.#hasDocument) this.#settle();
    else this.fail("Page loading stopped.");
    this.publish();
  }

  /** Something is on its way to take the place of the document. */
  begin(address: string): void {
    this.#cancelLoad();
    this.#ready = false;
    this.#error = undefined;
    this.#committed = false;
    this.#blocked = 0;
    this.navigation += 1;
    this.#attempted = webAddress(address);
    this.refresh();
    const { clock, loadTimeoutMs } = this.#with;
    this.#cancelLoad = clock.after(loadTimeoutMs, () => this.#loadTooLong());
  }

  /** A document is there, with perhaps much still to come. */
  async committed(address: string): Promise<void> {
    this.navigation += 1;
    this.#attempted = undefined;
    this.#committed = true;
    this.#typed = false;
    this.zoom.forget();
    this.zoom.follow(address);
    const { navigation, view } = this;
    const { dress } = this.#with;
    dress.dress(view, address, { isNew: true });
    if (!this.#hasDocument && dress.shield.isYouTube(address)) {
      await view.run(firstPaint, { world: isolatedWorld }).catch(() => {});
      if (this.navigation !== navigation || this.failed || view.destroyed) return;
    }
    this.#showDocument();
    this.publish();
  }

  /** The document is there with all its elements, or with its pictures, too. */
  documentReady(): void {
    // The browser's own page about a failure is one, too.
    if (!this.#committed || this.failed) return;
    this.#settle();
    this.publish();
    this.#with.onAccountPage(this.view);
  }

  /** Nothing is loaded any more, though no document came: it was a file to be saved, or nothing at all. */
  loadingEnded(): void {
    const { navigation } = this;
    this.#with.clock.after(settleMs, () => {
      if (this.navigation !== navigation || this.#ready || this.#committed || this.failed) return;
      if (this.view.destroyed || this.view.loading) return;
      if (this.#hasDocument) this.#settle();
      else this.fail("Could not load this page.");
      this.publish();
    });
  }

  /** The address leads to a file: a tab that was opened for it has nothing to show. */
  downloads(): void {
    if (this.#hasDocument || this.#automation) return;
    this.#with.tell(this.owner, "browser:shortcut", { id: this.id, action: "close-tab" });
  }

  /** The document has gone, too: the browser shows a page of its own in its place. */
  lose(message: string, address: string): void {
    this.#hasDocument = false;
    this.fail(message, address);
    this.publish();
  }

  fail(message: string, address?: string): void {
    this.#cancelLoad();
    this.#error = message;
    this.#attempted = webAddress(address) ?? this.#attempted;
    this.refresh();
  }

  /** The shield has held something back. */
  countBlocked(): void {
    this.#blocked += 1;
    if (this.#blocked <= 3) this.publish();
    else this.publishSoon();
  }

  wasTypedInto(): void {
    this.#typed = true;
  }

  setFind(find: Partial<BrowserTab["find"]> | undefined): void {
    this.find = find ? { ...this.find, ...find } : nothingFound;
  }

  /** The window shows the tab there, or not at all. */
  place(bounds: Cover, visible: boolean, covered: readonly Cover[]): void {
    const isShown = visible && bounds.width > 0 && bounds.height > 0;
    const isOtherWidth = Math.abs(bounds.width - this.#bounds.width) >= 8;
    if (isShown) this.#bounds = bounds;
    this.#covered = covered;
    this.#show(isShown);
    if (isShown && isOtherWidth && this.#hasDocument) this.zoom.check(240);
  }

  /** A window of the page is on its way. */
  get awaitsPopup(): boolean {
    return this.#cancelPopup !== undefined;
  }

  awaitPopup(): void {
    this.#cancelPopup?.();
    this.#cancelPopup = this.#with.clock.after(popupLimitMs, () => this.popupCame());
  }

  popupCame(): void {
    this.#cancelPopup?.();
    this.#cancelPopup = undefined;
  }

  /** As soon as there is something to see, unless the user has begun something else by then. */
  takeKeyboard(): void {
    this.#cancelFocus?.();
    this.#cancelFocus = this.#with.clock.after(focusLimitMs, () => (this.#cancelFocus = undefined));
    this.refresh();
  }

  /** Where a place in its page lies in the window. */
  inWindow({ x, y }: { x: number; y: number }): { x: number; y: number } {
    const { zoom } = this.view;
    return { x: this.#bounds.x + x * zoom, y: this.#bounds.y + y * zoom };
  }

  hide(): void {
    if (this.#visible) this.#show(false);
  }

  setAutomation(automation: boolean): void {
    this.#automation = automation;
    this.refresh();
    this.publish();
  }

  setMuted(muted: boolean): void {
    // What the user wants is not undone when the tab is shown again.
    this.#mutedOnHide = false;
    this.view.muted = muted;
    this.publish();
  }

  muteWhileHidden(): void {
    if (this.#visible || !this.view.audible || this.view.muted) return;
    this.view.muted = true;
    this.#mutedOnHide = true;
    this.publish();
  }

  /** Brings the view in line with all that says how it is to be seen. */
  refresh(): void {
    const { view } = this;
    if (view.destroyed) return;
    const isSeen = this.#visible && this.#hasDocument && !this.failed;
    const works = this.#automation || this.loading;
    view.place(this.#viewBounds, isSeen ? "shown" : works ? "working" : "asleep", this.#covered);
    if (isSeen && this.#cancelFocus) {
      this.#cancelFocus();
      this.#cancelFocus = undefined;
      view.focus();
    }
    this.#watchIdle();
  }

  close(): void {
    this.#cancelLoad();
    this.#cancelPublish?.();
    this.#cancelIdle?.();
    this.#cancelFocus?.();
    this.#cancelPopup?.();
    this.zoom.stop();
    for (const popup of this.popups) popup.close();
    this.view.close();
  }

  get #viewBounds(): Cover {
    return this.#automation && !this.#visible ? desktopSize : this.#bounds;
  }

  #show(visible: boolean): void {
    this.#visible = visible;
    this.refresh();
    if (!visible || !this.#mutedOnHide) return;
    this.#mutedOnHide = false;
    this.view.muted = false;
    this.publish();
  }

  #showDocument(): void {
    this.#hasDocument = true;
    this.refresh();
  }

  #settle(): void {
    this.#cancelLoad();
    this.#ready = true;
    this.#showDocument();
  }

  #loadTooLong(): void {
    if (this.#ready || this.view.destroyed) return;
    if (this.#committed && this.#hasDocument) this.#settle();
    else {
      this.fail("The page did not respond in time.");
      this.view.stop();
    }
    this.publish();
  }

  #watchIdle(): void {
    const { clock, idleTtlMs } = this.#with;
    if (this.#visible || this.#automation || idleTtlMs <= 0) {
      this.#cancelIdle?.();
      this.#cancelIdle = undefined;
    } else {
      this.#cancelIdle ??= clock.after(idleTtlMs, () => {
        this.#cancelIdle = undefined;
        this.#with.onIdle(this);
      });
    }
  }
}
