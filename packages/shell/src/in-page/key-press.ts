import type { WebKey } from "../views.ts";
import type { KeyPress } from "./overlay/menu-keys.ts";

const modifiers = new Set(["Alt", "AltGraph", "Control", "Meta", "Shift"]);

export const isModifier = ({ key }: KeyboardEvent): boolean => modifiers.has(key);

export function pressOf(event: KeyboardEvent): KeyPress {
  const { key, code, keyCode, ctrlKey, shiftKey, altKey, metaKey } = event;
  return { key, code, keyCode, ctrlKey, shiftKey, altKey, metaKey };
}

export function webKeyOf(event: KeyboardEvent): WebKey {
  const { key, code, ctrlKey, shiftKey, altKey, metaKey, repeat, isComposing } = event;
  const held = { ctrl: ctrlKey, shift: shiftKey, alt: altKey, meta: metaKey };
  return { type: "down", key, code, ...held, repeat, composing: isComposing };
}
