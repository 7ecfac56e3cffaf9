type Keys = Pick<
  KeyboardEvent,
  "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey" | "getModifierState"
>;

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
  const key = event.key.toLowerCase();
  if (/^f\d+$/.test(key)) return !(key === "f10" && event.shiftKey);
  const command = isMac ? event.metaKey : event.ctrlKey && !event.getModifierState("AltGraph");
  if (command) return !editingKeys.has(key) || (event.shiftKey && notWithShift.has(key));
  // It opens the browser's task manager.
  if (key === "escape") return event.shiftKey;
  return event.altKey && !isMac && historyKeys.has(key);
}
