/**
 * Runs in a world of its own in every frame of a page of the web. It takes what the browser would use
 * for itself, and tells what the user does.
 */
import { isBrowserChord } from "../browser-chords.ts";
import { isModifier, pressOf, webKeyOf } from "../key-press.ts";
import { describeMenu, listenLast } from "../page-guard.ts";
import { watchTitle } from "../watch-title.ts";
import { endFind, isFinding, search, showMatch } from "./find.ts";
import type { FromWeb, WebPageCalls } from "./messages.ts";

declare const tellShell: (json: string) => void;

const tell = (message: FromWeb) => tellShell(JSON.stringify(message));

let lastKey = 0;
/** Keys that the page hasn't got yet. */
const held = new Map<number, { event: KeyboardEvent; target: EventTarget }>();

function takeKey(event: KeyboardEvent): void {
  if (!event.isTrusted) return;
  const isEscape = event.key === "Escape" && !event.isComposing;
  const isHeld = isEscape ? isFinding() : !isModifier(event) && isBrowserChord(event);
  if (!isEscape && !isHeld) return;
  const id = ++lastKey;
  if (isHeld) {
    event.preventDefault();
    event.stopImmediatePropagation();
    const [target = document] = event.composedPath();
    held.set(id, { event, target });
  }
  tell({ type: "key", id, isHeld, key: webKeyOf(event), press: pressOf(event) });
}

function tellIcons(): void {
  const links = document.querySelectorAll<HTMLLinkElement>("link[rel~=icon]");
  const addresses = Array.from(links, ({ href }) => href).filter(Boolean);
  const usual = location.protocol.startsWith("http") ? [`${location.origin}/favicon.ico`] : [];
  tell({ type: "icons", addresses: addresses.length > 0 ? addresses : usual });
}

const webPage: WebPageCalls = {
  giveKey(id) {
    const { event, target } = held.get(id) ?? {};
    held.delete(id);
    if (!event || !target) return;
    const again = new KeyboardEvent(event.type, {
      ...pressOf(event),
      which: event.which,
      location: event.location,
      bubbles: true,
      cancelable: true,
      composed: true,
    });
    if (target.dispatchEvent(again)) tell({ type: "unused-key", press: pressOf(event) });
  },
  search,
  showMatch,
  endFind,
};
Object.assign(globalThis, { webPage });

window.addEventListener("keydown", takeKey, { capture: true });
for (const [type, by] of [
  ["pointerdown", "mouse"],
  ["wheel", "wheel"],
  ["keydown", "key"],
] as const) {
  const listener = (event: Event) => {
    if (event.isTrusted) tell({ type: "input", by });
  };
  window.addEventListener(type, listener, { capture: true, passive: true });
}
// In the place of the page the browser would only show that it doesn't know the way.
navigation.addEventListener("navigate", (event) => {
  const { url } = event.destination;
  if (!event.cancelable || /^(?:https?|about|blob|data):/.test(url)) return;
  event.preventDefault();
  tell({ type: "outside", address: url });
});
listenLast("contextmenu", (event) => {
  if (event.defaultPrevented) return;
  event.preventDefault();
  const path = event.composedPath();
  const link = path.find((node) => node instanceof HTMLAnchorElement && node.href !== "");
  const image = path.find((node) => node instanceof HTMLImageElement);
  const linkAddress = (link as HTMLAnchorElement | undefined)?.href;
  const imageAddress = image?.currentSrc;
  tell({
    type: "menu",
    request: {
      ...describeMenu(event),
      ...(linkAddress && { linkAddress }),
      ...(imageAddress && { imageAddress }),
    },
  });
});
for (const type of ["focus", "blur"]) {
  window.addEventListener(type, () => tell({ type: "focus-changed" }));
}
if (window === window.top) {
  document.addEventListener("fullscreenchange", () => {
    tell({ type: "full-screen", fullScreen: document.fullscreenElement !== null });
  });
  watchTitle((title) => tell({ type: "title", title }));
  document.addEventListener("DOMContentLoaded", tellIcons);
  new PerformanceObserver((_, observer) => {
    observer.disconnect();
    tell({ type: "drawn" });
  }).observe({ type: "paint", buffered: true });
}
