import { basename } from "node:path";
import { extractHostname, isLoopbackHost } from "@zundra/protocol/web-hosts";
import type { WebPage, WebRequest, WebSession } from "@zundra/shell/views";
import type { OpenWindow } from "../open-windows.ts";
import type { BrowserTab } from "./browser-tab.ts";
import type { WebBrowserShield } from "./shield.ts";

export interface ProfileRulesOptions {
  shield: WebBrowserShield;
  tabOf: (page: WebPage) => BrowserTab | undefined;
  mayReadClipboard: (owner: OpenWindow, origin: string) => Promise<boolean>;
  /** A file lies in the user's downloads by that name. */
  onFile: (owner: OpenWindow, name: string) => void;
}

/** What any page of the web may do, and what it may load. */
export class ProfileRules {
  readonly #options: ProfileRulesOptions;
  #session: WebSession | undefined;
  /** Windows whose users get files. The tab that was opened for one has gone by the time it is there. */
  readonly #receivers = new WeakMap<WebPage, OpenWindow>();
  #stopJudging: (() => void) | undefined;

  constructor(options: ProfileRulesOptions) {
    this.#options = options;
  }

  /** Once, however many pages there are. */
  hold(session: WebSession): void {
    if (this.#session === session) return;
    this.#session = session;
    session.onPermission((page, permission, origin) => this.#mayDo(page, permission, origin));
    session.onDownload((page, download) => {
      const tab = this.#options.tabOf(page);
      if (tab?.saveTo) return tab.saveTo(download);
      if (tab && !tab.automation && !tab.files.take()) return false;
      if (tab) this.#receivers.set(page, tab.owner);
      tab?.downloads();
      return undefined;
    });
    session.onDownloadEnded((page, { path, completed }) => {
      const owner = this.#receivers.get(page);
      if (owner && completed) this.#options.onFile(owner, basename(path));
    });
    this.followShield();
  }

  /** Requests are faster when nobody is asked about them. */
  followShield(): void {
    const { shield } = this.#options;
    if (shield.enabled) {
      this.#stopJudging ??= this.#session?.onRequest((request) => this.#judge(request));
    } else {
      this.#stopJudging?.();
      this.#stopJudging = undefined;
    }
  }

  #judge(request: WebRequest): ReturnType<Parameters<WebSession["onRequest"]>[0]> {
    const { page, url, kind, referrer, initiator } = request;
    const tab = page && this.#options.tabOf(page);
    const ofTab = tab?.view === page ? tab?.topAddress : page?.address;
    const pageAddress = ofTab || referrer || initiator;
    const verdict = this.#options.shield.evaluateRequest({ url, kind, pageAddress });
    if (!verdict.blocked) return "go";
    tab?.countBlocked();
    return verdict.redirectURL === undefined ? "cancel" : { redirect: verdict.redirectURL };
  }

  /**
   * Only the page that the user has in front of them and uses may do anything, and of that only what asks for no
   * more than a click: no page gets camera, microphone, place or notices.
   */
  async #mayDo(page: WebPage, permission: string, origin: string): Promise<boolean> {
    const tab = this.#options.tabOf(page);
    const isShown = tab !== undefined && (tab.view !== page || tab.visible);
    if (!isShown || !isSafeOrigin(page.address, origin) || !(await isUsed(tab, page))) return false;
    if (permission !== clipboardRead) return harmless.has(permission);
    const asking = originOf(page.address);
    const may = await this.#options.mayReadClipboard(tab.owner, asking ?? "").catch(() => false);
    return may && !page.destroyed && originOf(page.address) === asking;
  }
}

/** As the browser calls them. */
const clipboardRead = "clipboardReadWrite";
const harmless = new Set(["fullscreen", "clipboardSanitizedWrite"]);

/** Asks the page itself: that it has the keyboard since the click just now is not yet told. */
export const isUsed = async (tab: BrowserTab, page: WebPage) =>
  tab.owner.window.isFocused() &&
  (await page.run("document.hasFocus()").catch(() => false)) === true;

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : undefined);

/** The page itself asks, and nobody on the way could have changed it. */
function isSafeOrigin(address: string, asking: string): boolean {
  const isSafe = address.startsWith("https:") || isLoopbackHost(extractHostname(address) ?? "");
  return isSafe && (asking === "" || originOf(asking) === originOf(address));
}
