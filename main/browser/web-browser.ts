import type { BrowserTabState, MadePage } from "@zundra/protocol/records/browser";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import type { Cover, Views, WebPage, WebSession, WebView } from "@zundra/shell/views";
import { inBackground } from "../in-background.ts";
import type { OpenWindow } from "../open-windows.ts";
import { browserUrl } from "./browser-address.ts";
import { BrowserTab, type TabSurroundings } from "./browser-tab.ts";
import { followPage } from "./follow-page.ts";
import { openMadePage } from "./made-page.ts";
import { MadeViews } from "./made-views.ts";
import { ProfileRules } from "./profile-rules.ts";
import type { ShieldConfig } from "./shield.ts";
import { runCommand } from "./tab-commands.ts";
import { WindowTabs } from "./window-tabs.ts";

/** All pages of the web share its cookies and files, and nothing of the program lies in it. */
const browserProfile = "zundra-browser";

const maximumIdLength = 200;
const snapshotLimitMs = 350;

export interface WebBrowserOptions extends Omit<TabSurroundings, "onIdle"> {
  /** Missing where windows can't hold pages of the web. */
  views: () => Views | undefined;
  /** Such as "#2b2d31": shown until a page has drawn its own. */
  background: () => string;
  /** Asks the user whether a page may read the clipboard. */
  mayReadClipboard: (owner: OpenWindow, origin: string) => Promise<boolean>;
  /** Asks the user whether a page without a network may lead to the address. */
  mayLeave: (owner: OpenWindow, address: string) => Promise<boolean>;
}

/** Pages of the web beside the chats. A window only ever reaches its own. */
export class WebBrowser {
  readonly #options: WebBrowserOptions;
  readonly #surroundings: TabSurroundings;
  readonly #windows = new Map<OpenWindow, WindowTabs>();
  readonly #rules: ProfileRules;
  readonly #madeViews: MadeViews;

  constructor(options: WebBrowserOptions) {
    this.#options = options;
    this.#surroundings = { ...options, onIdle: (tab) => this.#endIdle(tab) };
    this.#rules = new ProfileRules({
      shield: options.dress.shield,
      tabOf: (page) => this.tabOf(page),
      mayReadClipboard: options.mayReadClipboard,
      onFile: (owner, name) => options.tell(owner, "browser:downloaded", { name }),
    });
    this.#madeViews = new MadeViews({ ...options, views: () => this.#views });
  }

  /**
   * Shows the address in the tab with that id. One that is there already stays where it is, unless it was opened
   * for something else. Behind what the user sees, the tab is an agent's.
   */
  async open(
    owner: OpenWindow,
    id: string,
    address: string,
    background = false,
  ): Promise<BrowserTabState> {
    const url = browserUrl(address);
    if (id === "" || id.length > maximumIdLength) throw new Error("Invalid browser identity.");
    const tabs = this.#tabsOf(owner);
    const there = tabs.get(id);
    const known = there instanceof Promise ? await there : there;
    if (known && !known.view.destroyed) {
      tabs.moveToEnd(known);
      // What the user has gone on to from there stays; an agent means the address itself.
      const isElsewhere = (background || known.source !== url) && known.view.address !== url;
      // A user who looks at an agent's tab doesn't lead it away from its page.
      const mayLead = background || !known.automation;
      if (!mayLead || !(isElsewhere || known.failed)) return known.publish();
      known.source = url;
      known.load(url);
      return known.publish();
    }
    const tab = await tabs.add(id, () => this.#create(owner, id, background));
    tab.source = url;
    tab.load(url);
    return tab.publish();
  }

  async openMade(owner: OpenWindow, id: string, page: MadePage): Promise<BrowserTabState> {
    const { mayLeave } = this.#options;
    const surroundings = this.#surroundings;
    const tab = await this.#tabsOf(owner).add(id, async () => {
      const { view, profile } = await this.#madeViews.take(owner.window);
      view.on("loaded", () => this.#madeViews.prepareNext(owner.window));
      const session = this.#views.session(profile);
      return openMadePage({ id, owner, page, view, session, surroundings, mayLeave });
    });
    return tab.publish();
  }

  layout(
    owner: OpenWindow,
    id: string,
    bounds: Cover | undefined,
    visible: boolean,
    covered: readonly Cover[] = [],
  ): void {
    if (bounds && !Object.values(bounds).every(Number.isFinite)) return;
    const place = bounds ?? { x: 0, y: 0, width: 0, height: 0 };
    this.#windows.get(owner)?.place(id, { bounds: place, visible, covered });
  }

  /** An unknown tab is left alone. */
  async command(owner: OpenWindow, id: string, name: string, argument?: unknown): Promise<unknown> {
    const tab = await this.find(owner, id);
    return tab && runCommand(tab, name, argument);
  }

  /** A picture of what the tab shows, as a data address. */
  async snapshot(owner: OpenWindow, id: string): Promise<string | null> {
    const tab = await this.find(owner, id);
    if (!tab?.hasDocument || tab.failed) return null;
    const { navigation, view } = tab;
    const picture = await view.capture("jpeg", snapshotLimitMs).catch(() => undefined);
    if (!picture?.length || tab.navigation !== navigation || view.destroyed) return null;
    return `data:image/jpeg;base64,${Buffer.from(picture).toString("base64")}`;
  }

  /** Without an id all tabs of the window; with a star at its end all that begin so. */
  close(owner: OpenWindow, id = "*"): void {
    this.#windows.get(owner)?.close(id);
  }

  async find(owner: OpenWindow, id: string): Promise<BrowserTab | undefined> {
    const tab = await this.#windows.get(owner)?.get(id);
    return tab?.view.destroyed ? undefined : tab;
  }

  /** What all pages of the web share. */
  get session(): WebSession {
    return this.#views.session(browserProfile);
  }

  /** The tab that a page or pop-up belongs to. */
  tabOf(page: WebPage): BrowserTab | undefined {
    return this.tabs.find(({ view, popups }) => view === page || popups.has(page));
  }

  get tabs(): readonly BrowserTab[] {
    return [...this.#windows.values()].flatMap((tabs) => tabs.all);
  }

  /** Gives what opens it anew if the user was looking at it. Others open when they are shown again. */
  closePage(page: WebPage): () => void {
    const tab = this.tabOf(page);
    if (tab?.view !== page) {
      page.close();
      return () => {};
    }
    const { owner, id, address, shownAt } = tab;
    this.close(owner, id);
    return () => {
      if (!shownAt || owner.window.isDestroyed()) return;
      inBackground(this.open(owner, id, address));
      this.#windows.get(owner)?.place(id, shownAt);
    };
  }

  /** A page that works where nobody sees it, for whoever closes it again. */
  async createProbe(window: ShellWindow): Promise<WebView> {
    const view = await this.#createView(window);
    view.place({ x: 0, y: 0, width: 1000, height: 720 }, "working");
    return view;
  }

  /** All pages that somebody may be signed in to. */
  get pages(): readonly WebPage[] {
    return this.tabs
      .flatMap(({ view, popups }): WebPage[] => [view, ...popups])
      .filter(({ destroyed }) => !destroyed);
  }

  setShieldConfig(config: ShieldConfig): void {
    this.#options.dress.shield.setConfig(config);
    this.#rules.followShield();
    for (const tab of this.tabs) tab.publish();
  }

  /** The desktop has become dark or light. */
  syncTheme(): void {
    for (const { view } of this.tabs) view.background = this.#options.background();
  }

  stop(): void {
    this.#madeViews.stop();
    for (const tabs of this.#windows.values()) tabs.close("*");
  }

  async #create(owner: OpenWindow, id: string, automation: boolean): Promise<BrowserTab> {
    const view = await this.#createView(owner.window);
    const tab = new BrowserTab({ id, owner, view, automation }, this.#surroundings);
    followPage(tab, this.#surroundings);
    return tab;
  }

  async #createView(window: ShellWindow): Promise<WebView> {
    const views = this.#views;
    await this.#options.dress.shield.prepare();
    this.#rules.hold(views.session(browserProfile));
    return views.create(window, {
      profile: browserProfile,
      background: this.#options.background(),
    });
  }

  get #views(): Views {
    const views = this.#options.views();
    if (!views) throw new Error("Web pages can’t be shown here.");
    return views;
  }

  #tabsOf(owner: OpenWindow): WindowTabs {
    let tabs = this.#windows.get(owner);
    if (!tabs) {
      const made = (tabs = new WindowTabs());
      this.#windows.set(owner, tabs);
      const { window } = owner;
      // The new page of the program asks for the tabs that it still has.
      window.contents.onLoadStarted(() => made.pageLeft());
      window.on("closed", () => {
        made.close("*");
        this.#madeViews.drop(window);
        this.#windows.delete(owner);
      });
    }
    return tabs;
  }

  #endIdle(tab: BrowserTab): void {
    // What was typed or plays goes on, and costs next to nothing.
    if (tab.isKept) tab.refresh();
    else this.close(tab.owner, tab.id);
  }
}
