import type { WebKey, WebPage, WindowRequest } from "@zundra/shell/views";
import { actionOf, isPlainEscape } from "./browser-keys.ts";
import { mailAddress, webAddress } from "./browser-address.ts";
import type { BrowserTab, TabSurroundings } from "./browser-tab.ts";
import { runCommand } from "./tab-commands.ts";

const maximumPopups = 2;
const popupSize = { width: 520, height: 720 };
/** Sign-in pages talk to the page that opened them, and close themselves: they need a window. */
const signIn = /oauth|authorize|signin|sign-in|login|accounts\./i;

/** Keeps a tab in line with what its page does, and answers what the page wants. */
export function followPage(tab: BrowserTab, surroundings: TabSurroundings): void {
  const { view } = tab;
  view.on("navigating", (event) => {
    if (!event.mainFrame) return;
    // The browser's own loads have passed the rule already.
    if (!event.withinDocument && !webAddress(event.address)) event.preventDefault();
    if (event.withinDocument || event.defaultPrevented) return;
    if (!isSameOrigin(event.address, view.address)) tab.favicon = undefined;
    if (tab.find.active) tab.setFind({ activeMatchOrdinal: 0, matches: 0 });
    tab.begin(event.address);
    tab.publish();
  });
  refuseOtherAddresses(view);
  view.on("outside", ({ address, clicked }) => {
    const mail = clicked && tab.visible ? mailAddress(address) : undefined;
    if (mail) surroundings.openMail(mail);
  });
  view.on("committed", ({ address, withinDocument }) => {
    if (!withinDocument) {
      void tab.committed(address);
      return;
    }
    surroundings.dress.runScripts(view, address);
    tab.publishSoon();
    surroundings.onAccountPage(view);
  });
  view.on("dom-ready", () => {
    tab.documentReady();
    tab.zoom.check(180);
    surroundings.dress.runScripts(view, view.address);
  });
  view.on("loaded", () => tab.documentReady());
  view.on("loading", ({ loading }) => {
    if (!loading) tab.loadingEnded();
    tab.publishSoon();
  });
  view.on("failed", ({ code, address }) => {
    if (code !== -3) tab.lose("Could not load this page.", address);
  });
  view.on("gone", () => tab.lose("The webpage stopped responding.", view.address));
  view.on("title", () => tab.publishSoon());
  view.on("history", () => tab.publishSoon());
  view.on("audible", () => tab.publishSoon());
  view.on("icons", ({ addresses }) => {
    const favicon = sanitizeFaviconUrl(addresses);
    if (!favicon || favicon === tab.favicon) return;
    tab.favicon = favicon;
    tab.publishSoon();
  });
  view.on("found", ({ active, matches }) => {
    if (!tab.find.active) return;
    tab.setFind({ activeMatchOrdinal: active, matches });
    tab.publish();
  });
  view.on("full-screen", ({ fullScreen }) => (tab.isFullScreen = fullScreen));
  view.on("user-input", ({ type }) => {
    tab.files.used();
    if (type === "key") tab.wasTypedInto();
  });
  view.on("context-menu", (request) => tab.visible && surroundings.onContextMenu(tab, request));
  view.on("key", (event) => {
    if (tab.visible && useKey(tab, event, surroundings)) event.preventDefault();
  });
  view.on("dialog", (question) => {
    if (tab.takeQuestion) tab.takeQuestion(question);
    // Nobody would know who asks above another page.
    else if (tab.visible) question.show();
  });
  view.on("window-requested", (request) => {
    if (tab.takeWindow) tab.takeWindow(request);
    else answerWindowRequest(tab, request, surroundings);
  });
  view.on("popup", ({ page }) => followPopup(tab, page, surroundings));
}

/** Gives whether the page doesn't get the key. */
function useKey(tab: BrowserTab, key: WebKey, { tell }: TabSurroundings): boolean {
  if (isPlainEscape(key)) {
    if (tab.isFullScreen) return false;
    if (tab.find.active) {
      runCommand(tab, "find-stop");
      return true;
    }
    tell(tab.owner, "app:preview-escape", tab.id);
    return false;
  }
  const action = actionOf(key);
  if (!action) return false;
  if ("command" in action) runCommand(tab, action.command);
  else tell(tab.owner, "browser:shortcut", { id: tab.id, action: action.shortcut });
  return true;
}

function answerWindowRequest(
  tab: BrowserTab,
  request: WindowRequest,
  { tell }: TabSurroundings,
): void {
  const { clicked, driven, features, address } = request;
  const isMeant = clicked || (tab.automation && driven);
  const url = webAddress(address);
  const hasRoom = tab.popups.size < maximumPopups;
  const allow = () => {
    tab.awaitPopup();
    request.answer({ popup: popupSize });
  };
  // Its opener leads it to where one signs in.
  if (/^(?:about:blank)?$/.test(address) && isMeant && hasRoom) {
    allow();
    return;
  }
  // A page that is only read opens nothing.
  if (!url || !isMeant) return;
  const isPopup = signIn.test(url) || /width=|height=/.test(features);
  if (isPopup && hasRoom) allow();
  else if (tab.automation) tab.load(url);
  else {
    const { background } = request;
    tell(tab.owner, "browser:open-tab", { sourceId: tab.id, url, background });
  }
}

function followPopup(tab: BrowserTab, page: WebPage, { onAccountPage }: TabSurroundings): void {
  tab.popups.add(page);
  tab.popupCame();
  page.on("destroyed", () => tab.popups.delete(page));
  page.on("navigating", (event) => {
    if (event.mainFrame && !event.withinDocument && !webAddress(event.address)) {
      event.preventDefault();
    }
  });
  refuseOtherAddresses(page);
  page.on("dialog", (question) => question.show());
  page.on("loaded", () => onAccountPage(page));
}

/** No server leads a page to what isn't of the web. */
function refuseOtherAddresses(page: WebPage): void {
  page.on("redirect", (event) => {
    if (!webAddress(event.address)) event.preventDefault();
  });
}

const isSameOrigin = (one: string, other: string) =>
  URL.canParse(one) && URL.canParse(other) && new URL(one).origin === new URL(other).origin;

const maximumIconLength = 32_768;
const inlineIcon = /^data:image\/(?:png|jpe?g|webp|gif|svg\+xml|x-icon|vnd\.microsoft\.icon);/i;

/** The icon that looks best in a small place, of those that a page offers. */
export function sanitizeFaviconUrl(addresses: readonly string[]): string | undefined {
  let first: string | undefined;
  for (const text of addresses) {
    const address = text.trim();
    if (address === "" || address.length > maximumIconLength) continue;
    const icon = inlineIcon.test(address) ? address : webAddress(address);
    if (!icon) continue;
    if (!inlineIcon.test(icon) && /\.(?:svg|png|webp)$/i.test(new URL(icon).pathname)) return icon;
    first ??= icon;
  }
  return first;
}
