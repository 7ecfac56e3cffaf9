import { isBrowserChord } from "../browser-chords.ts";
import { findItem } from "./menu-keys.ts";
import type { MenuKey } from "./messages.ts";

/**
 * Offers a key to the page first, and says whether the page left it alone.
 *
 * The page gets a copy: it may stop the event on its way without wanting the key for itself, and
 * the browser must act neither on a key of the menu nor on one that it has a use for itself.
 */
function pageLeaves(event: KeyboardEvent): boolean {
  event.preventDefault();
  event.stopImmediatePropagation();
  const copy = new KeyboardEvent(event.type, {
    bubbles: true,
    cancelable: true,
    composed: true,
    view: window,
    key: event.key,
    code: event.code,
    keyCode: event.keyCode,
    location: event.location,
    repeat: event.repeat,
    ctrlKey: event.ctrlKey,
    shiftKey: event.shiftKey,
    altKey: event.altKey,
    metaKey: event.metaKey,
  });
  // Of the scripts in this world none may answer in the page's place.
  copy.preventDefault = () => undefined;
  return event.composedPath()[0]?.dispatchEvent(copy) ?? false;
}

interface Options {
  keys: () => readonly MenuKey[];
  use: (item: number) => void;
  opensWithAlt: () => boolean;
  openMenuBar: () => void;
}

/** Listens on the window before any script of the page does. */
export function listenForAccelerators({ keys, use, opensWithAlt, openMenuBar }: Options): void {
  /** Whether Alt went down and nothing else has happened since. */
  let altAlone = false;
  /** Keys that went down over the page. One that closed a menu comes up here, but isn't the page's. */
  const down = new Set<string>();
  const capture = { capture: true };

  window.addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted) return;
      down.add(event.code);
      const withModifier = event.ctrlKey || event.shiftKey || event.metaKey;
      altAlone = event.key === "Alt" && !withModifier;
      if (event.isComposing || event.getModifierState("AltGraph")) return;
      const item = findItem(keys(), event);
      if (item === undefined && !isBrowserChord(event)) return;
      if (!pageLeaves(event) || event.repeat) return;
      if (item !== undefined) use(item);
      else if (event.key === "F10" && !withModifier) openMenuBar();
    },
    capture,
  );
  window.addEventListener(
    "keyup",
    (event) => {
      if (!down.delete(event.code) && event.isTrusted) event.stopImmediatePropagation();
      if (event.key === "Alt" && altAlone && opensWithAlt()) openMenuBar();
      altAlone = false;
    },
    capture,
  );
  window.addEventListener("blur", () => down.clear());
  for (const type of ["pointerdown", "wheel", "blur"]) {
    window.addEventListener(type, () => (altAlone = false), { capture: true, passive: true });
  }
}
