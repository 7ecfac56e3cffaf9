import type { MenuKey } from "./messages.ts";

/** A key as a `KeyboardEvent` tells it. */
export interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
  metaKey: boolean;
}

/** What a key writes on an American keyboard, for layouts that write no ASCII with it. */
const keysByCode: Readonly<Record<string, string>> = {
  Comma: ",",
  Period: ".",
  Slash: "/",
  Semicolon: ";",
  Quote: "'",
  BracketLeft: "[",
  BracketRight: "]",
  Backslash: "\\",
  Backquote: "`",
  Minus: "-",
  Equal: "=",
};

/**
 * The names under which a key may stand in an accelerator. Shift changes what a digit writes, and
 * on some keyboards a digit needs it; Greek or Russian letters stand for the Latin ones beside them.
 */
function namesOf({ key, code }: KeyPress): string[] {
  const digit = /^(?:Digit|Numpad)(\d)$/.exec(code)?.[1];
  if (digit) return [key, digit];
  if (key.length === 1 && key > "~") {
    return [/^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase() ?? keysByCode[code] ?? key];
  }
  // Zooming in is "+", which many keyboards write with Shift on the key of "=".
  return key === "=" ? ["=", "+"] : [key.toLowerCase()];
}

/** Gives the item that the keys stand for. */
export function findItem(keys: readonly MenuKey[], press: KeyPress): number | undefined {
  const names = namesOf(press);
  return keys.find(
    (taken) =>
      names.includes(taken.key) &&
      taken.control === press.ctrlKey &&
      taken.alt === press.altKey &&
      taken.meta === press.metaKey &&
      (taken.shift === press.shiftKey || taken.key === "+"),
  )?.item;
}
