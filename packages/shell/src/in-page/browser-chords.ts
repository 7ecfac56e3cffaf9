import { type Key, latinKeyOf } from "./latin-key.ts";

type Keys = Key &
  Pick<KeyboardEvent, "ctrlKey" | "metaKey" | "altKey" | "shiftKey" | "getModifierState">;

/** Keys that edit or move in text together with the command key. */
const editingKeys = new Set([
  ..."a b c i v x y z".split(" "),
  "arrowleft",
  "arrowright",
  "arrowup",
  "arrowdown",
  "home",
  "end",
  "backspace",
  "delete",
  "insert",
  "enter",
  " ",
]);

/** Those of them that mean something else to the browser with Shift: its tools and its history. */
const notWithShift = new Set(["a", "b", "c", "delete", "i", "y"]);

/** Keys with which the browser goes back and forth, or home. */
const historyKeys = new Set(["arrowleft", "arrowright", "home"]);

/** Whether the browser would take the keys as a command of its own: a new tab, find, print, … */
export function isBrowserChord(event: Keys, isMac = navigator.platform.startsWith("Mac")): boolean {
  const key = latinKeyOf(event);
  if (/^f\d+$/.test(key)) return !(key === "f10" && event.shiftKey);
  // Keys of their own for loading again, going back, and such.
  if (key.startsWith("browser")) return true;
  if (!isMac && event.getModifierState("AltGraph")) return false;
  if (isMac ? event.metaKey : event.ctrlKey) {
    return !editingKeys.has(key) || (event.shiftKey && notWithShift.has(key));
  }
  // It opens the browser's task manager.
  if (key === "escape") return event.shiftKey;
  // With a letter it opens menus and panels of the browser.
  return event.altKey && !isMac && (historyKeys.has(key) || /^[a-z]$/.test(key));
}
