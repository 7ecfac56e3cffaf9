import { type Key, latinKeyOf } from "../latin-key.ts";
import type { MenuKey } from "./messages.ts";

/** A key and what was held with it. */
export interface KeyPress extends Key {
  ctrlKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
  metaKey: boolean;
}

/** The names under which a key may stand in an accelerator. */
function namesOf(press: KeyPress): string[] {
  const key = latinKeyOf(press);
  // Zooming in is "+", which many keyboards write with Shift on the key of "=".
  return key === "=" ? ["=", "+"] : [key, press.key];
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
