import { randomUUID } from "node:crypto";
import { closedNetworkHeaders } from "@zundra/protocol/library-addresses";
import type { MadePage } from "@zundra/protocol/records/browser";
import type { WebSession, WebView, WindowRequest } from "@zundra/shell/views";
import type { OpenWindow } from "../open-windows.ts";
import { webAddress } from "./browser-address.ts";
import { BrowserTab, type TabSurroundings } from "./browser-tab.ts";
import { followPage } from "./follow-page.ts";
import { isolatedWorld } from "./page-scripts.ts";
import { isUsed } from "./profile-rules.ts";

/** Resolves when one of the page's scripts has failed, as it says itself. */
const failure = `new Promise((resolve) => {
  const root = document.documentElement;
  const look = () => root.dataset.zundraFailed && resolve(true);
  new MutationObserver(look).observe(root, { attributeFilter: ["data-zundra-failed"] });
  look();
})`;

interface MadePageOptions {
  id: string;
  owner: OpenWindow;
  page: MadePage;
  view: WebView;
  session: WebSession;
  surroundings: TabSurroundings;
  /** Asks the user whether a page without a network may lead to the address, which can carry data away. */
  mayLeave: (owner: OpenWindow, address: string) => Promise<boolean>;
}

/**
 * A tab with a page that an agent wrote. It has an address and a session that no other page has, stays where it is,
 * and reaches nobody until its user allows that.
 */
export function openMadePage(options: MadePageOptions): BrowserTab {
  const { id, owner, page, view, session, mayLeave } = options;
  const { name, html, hasNetwork } = page;
  // Its window closes it. Nobody is signed in there.
  const surroundings = { ...options.surroundings, idleTtlMs: 0, onAccountPage: () => {} };
  const { tell } = surroundings;
  const address = `https://${randomUUID()}.invalid/`;
  session.serve(address, { html, headers: hasNetwork ? {} : closedNetworkHeaders });

  const tab = new BrowserTab({ id, owner, view, automation: false, madeAs: name }, surroundings);
  session.onDownload(() => false);
  session.onPermission(async (_page, permission) => {
    // The browser would tell that the program fills the screen, and the page could then draw the program.
    if (permission === "fullscreen") tell(owner, "browser:shortcut", { id, action: "expand" });
    return permission === "clipboardSanitizedWrite" && tab.visible && (await isUsed(tab, view));
  });
  view.on("navigating", (event) => {
    const isElsewhere = event.mainFrame && !event.withinDocument && event.address !== address;
    if (isElsewhere) event.preventDefault();
  });
  const watchScripts = async () => {
    tab.scriptFailed = false;
    await view.run(failure, { world: isolatedWorld });
    tab.scriptFailed = true;
    tab.publish();
  };
  view.on("committed", ({ withinDocument }) => {
    // In vain when the document goes.
    if (!withinDocument) watchScripts().catch(() => {});
  });

  const follow = async ({ address: wanted, clicked, background }: WindowRequest) => {
    const url = clicked && tab.visible ? webAddress(wanted) : undefined;
    if (!url) return;
    if (url.startsWith(address)) {
      tell(owner, "browser:file-link", { id, href: linkIn(url) });
    } else if (hasNetwork || (await mayLeave(owner, url))) {
      tell(owner, "browser:open-tab", { sourceId: id, url, background });
    }
  };
  tab.takeWindow = (request) => void follow(request);
  tab.takeQuestion = (question) => {
    if (tab.visible) question.show(name);
  };
  followPage(tab, surroundings);
  tab.source = address;
  tab.load(address);
  return tab;
}

/** The page has no folder around it, so its script names a link to another file as it is written. */
function linkIn(address: string): string {
  const { pathname, search, hash, searchParams } = new URL(address);
  return searchParams.get("link") ?? `${pathname.slice(1)}${search}${hash}`;
}
