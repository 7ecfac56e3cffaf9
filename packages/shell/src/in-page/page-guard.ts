/** What a browser does of its own accord and a program's window must not do. */
import type { ContextMenuRequest } from "../desktop-shell.ts";
import { isBrowserChord } from "./browser-chords.ts";
import { rememberFocus } from "./frame-focus.ts";
import type { FromAnyFrame } from "./messages.ts";
import { isOwnTarget, windowOpenEvent } from "./window-open.ts";

type Tell = (message: FromAnyFrame) => void;

/** Calls the listener when all of the page's own have run, those on the window included. */
export function listenLast<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const moveToEnd = () => {
    window.removeEventListener(type, listener);
    window.addEventListener(type, listener);
  };
  window.addEventListener(type, moveToEnd, { capture: true });
}

function linkOf(event: Event): HTMLAnchorElement | HTMLAreaElement | undefined {
  return event
    .composedPath()
    .find(
      (node) =>
        (node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement) && node.href !== "",
    ) as HTMLAnchorElement | HTMLAreaElement | undefined;
}

/**
 * Whether the user has just done something in this frame that a window may open for: one for each
 * click or key, as a browser has it, and none that a script wants by itself.
 */
function followUser(): () => boolean {
  let mayAsk = false;
  for (const type of ["pointerdown", "keydown"]) {
    const listener = (event: Event) => (mayAsk ||= event.isTrusted);
    window.addEventListener(type, listener, { capture: true });
  }
  return () => {
    const may = mayAsk && navigator.userActivation.isActive;
    mayAsk = false;
    return may;
  };
}

/**
 * Whether a link in a website's frame leads to another website. Many let no frame show them, and from the others
 * nothing would lead back.
 */
function leavesSite(link: HTMLAnchorElement | HTMLAreaElement): boolean {
  const isWeb = /^https?:$/.test(link.protocol) && /^https?:$/.test(location.protocol);
  return window !== window.top && isWeb && link.origin !== location.origin;
}

/** The page hears nothing of an answer that says no: for it the frame has loaded. */
function reportFailure(tell: Tell): void {
  document.addEventListener("DOMContentLoaded", () => {
    const [answer] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
    const isBrowserPage = location.protocol === "chrome-error:";
    const code = isBrowserPage ? -2 : (answer?.responseStatus ?? 0);
    if (isBrowserPage || code >= 400) {
      tell({ kind: "frame-failed", failure: { ...thisFrame(), code } });
    }
  });
}

/** What the page calls the frame, if this document lies in one right below it. */
const frameName = window !== window.top && window.parent === window.top ? window.name : "";

const thisFrame = () => ({ name: frameName, address: location.href });

/** Where named frames don't go, since what is there lets no frame show it: a pattern. */
declare const frameExits: string;

function keepLinksInWindow(tell: Tell): void {
  const takeUserAction = followUser();
  const requestWindow = (address: string) => {
    if (!takeUserAction()) return;
    tell({ kind: "window-requested", address, ...(frameName && { frame: thisFrame() }) });
  };
  const exits = frameName && frameExits ? new RegExp(frameExits) : undefined;
  if (exits) {
    navigation.addEventListener("navigate", (event) => {
      const { url } = event.destination;
      if (!event.cancelable || !exits.test(url)) return;
      event.preventDefault();
      requestWindow(url);
    });
  }
  const onClick = (event: MouseEvent) => {
    const link = event.defaultPrevented ? undefined : linkOf(event);
    if (!link || event.button === 2) return;
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    const staysInFrame = link.target === "" || isOwnTarget(link.target);
    if (!wantsWindow && staysInFrame && !leavesSite(link)) return;
    event.preventDefault();
    requestWindow(link.href);
  };
  listenLast("click", onClick);
  listenLast("auxclick", onClick);
  document.addEventListener(windowOpenEvent, (event) => {
    requestWindow(String((event as CustomEvent).detail));
  });
}

function isTextField(node: unknown): node is HTMLInputElement | HTMLTextAreaElement {
  return (
    node instanceof HTMLTextAreaElement ||
    (node instanceof HTMLInputElement && node.selectionStart !== null)
  );
}

export function describeMenu(event: MouseEvent): ContextMenuRequest {
  const [target] = event.composedPath();
  const field = isTextField(target) ? target : undefined;
  const editable = field
    ? !field.readOnly && !field.disabled
    : target instanceof HTMLElement && target.isContentEditable;
  const selectedText = field
    ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
    : String(getSelection());
  const isTop = window === window.top;
  return {
    x: isTop ? event.clientX : event.screenX - window.screenX,
    y: isTop ? event.clientY : event.screenY - window.screenY,
    editable,
    selectedText,
    canUndo: editable && document.queryCommandEnabled("undo"),
    canRedo: editable && document.queryCommandEnabled("redo"),
    canCut: editable && selectedText !== "",
    canCopy: selectedText !== "",
    canPaste: editable,
    canSelectAll: document.queryCommandEnabled("selectAll"),
  };
}

function reportContextMenu(tell: Tell): void {
  listenLast("contextmenu", (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    rememberFocus();
    tell({ kind: "context-menu", request: describeMenu(event) });
  });
}

/** A browser would leave the page for a file that is dropped where nothing takes it. */
function refuseStrayFiles(): void {
  for (const type of ["dragover", "drop"] as const) {
    listenLast(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
}

/** In the page itself the layer takes them before: none that the user pressed comes as far as here. */
function reportKeys(tell: Tell): void {
  listenLast("keydown", (event) => {
    if (event.defaultPrevented || !isBrowserChord(event)) return;
    event.preventDefault();
    const { key, code, keyCode, ctrlKey, shiftKey, altKey, metaKey } = event;
    if (!event.isTrusted || event.repeat) return;
    rememberFocus();
    tell({ kind: "keys", press: { key, code, keyCode, ctrlKey, shiftKey, altKey, metaKey } });
  });
}

/** Only of frames: the page itself hears its own keys. The frame gets the key as well. */
function reportEscape(tell: Tell): void {
  const listener = (event: KeyboardEvent) => {
    const isHeld = event.ctrlKey || event.shiftKey || event.altKey || event.metaKey;
    const isPlain = !isHeld && !event.repeat && !event.isComposing;
    if (event.key === "Escape" && event.isTrusted && isPlain) tell({ kind: "escape" });
  };
  window.addEventListener("keydown", listener, { capture: true });
}

export function guardFrame(tell: Tell): void {
  keepLinksInWindow(tell);
  reportContextMenu(tell);
  refuseStrayFiles();
  reportKeys(tell);
  if (window !== window.top) reportEscape(tell);
  if (frameName) reportFailure(tell);
  for (const type of ["focus", "blur"]) {
    window.addEventListener(type, () =>
      tell({ kind: "focus-changed", focused: document.hasFocus() }),
    );
  }
}

/**
 * Keeps the page from going elsewhere by itself, and from being closed before the main process has
 * allowed it. The returned function says whether it shall be asked.
 */
export function guardPage(tell: Tell): (ask: boolean) => void {
  let asks = true;
  // The main process hears of the question that this makes the browser ask, and answers it.
  window.addEventListener("beforeunload", (event) => {
    if (asks) event.preventDefault();
  });

  navigation.addEventListener("navigate", (event) => {
    const { destination, downloadRequest, cancelable, navigationType } = event;
    if (destination.sameDocument || downloadRequest !== null || !cancelable) return;
    // A page that misses a part may load itself again.
    if (navigationType === "reload") return;
    event.preventDefault();
    tell({ kind: "leaving", address: destination.url });
  });
  return (ask) => (asks = ask);
}
