import { isBrowserChord } from "../browser-chords.ts";
import { findItem, type KeyPress } from "./menu-keys.ts";
import type { MenuKey } from "./messages.ts";

interface Options {
  keys: () => readonly MenuKey[];
  use: (item: number) => void;
  opensWithAlt: () => boolean;
  openMenuBar: () => void;
}

/**
 * Listens on the window before any script of the page does. Of frames in the page it hears nothing:
 * keys that were pressed there go to the function that it returns.
 */
export function listenForAccelerators(options: Options): (press: KeyPress) => void {
  const { keys, use, opensWithAlt, openMenuBar } = options;
  /** Whether Alt went down and nothing else has happened since. */
  let altAlone = false;
  /** Keys that went down over the page. One that closed a menu comes up here, but isn't the page's. */
  const down = new Set<string>();
  const capture = { capture: true };

  /** The page comes first, and the menu has what it leaves alone. */
  const offer = (press: KeyPress & KeyboardEventInit, target: EventTarget | null | undefined) => {
    // It may stop the event on its way without wanting the key for itself, so it gets a copy.
    const copy = new KeyboardEvent("keydown", press);
    // Of the scripts in this world none may answer in the page's place.
    copy.preventDefault = () => undefined;
    if (!target?.dispatchEvent(copy) || press.repeat) return;
    const item = findItem(keys(), press);
    if (item !== undefined) use(item);
    else if (press.key === "F10" && !hasModifier(press)) openMenuBar();
  };

  window.addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted) return;
      down.add(event.code);
      altAlone = event.key === "Alt" && !hasModifier(event);
      if (event.isComposing || event.getModifierState("AltGraph")) return;
      if (findItem(keys(), event) === undefined && !isBrowserChord(event)) return;
      // The browser must act neither on a key of the menu nor on one that it has a use for itself.
      event.preventDefault();
      event.stopImmediatePropagation();
      offer(event, event.composedPath()[0]);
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

  const way = { bubbles: true, cancelable: true, composed: true, view: window };
  return (press) => offer({ ...press, ...way }, document.activeElement);
}

const hasModifier = ({ ctrlKey, shiftKey, metaKey }: KeyPress) => ctrlKey || shiftKey || metaKey;
