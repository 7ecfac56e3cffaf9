import type { KeyboardEvent } from "react";
import { isRightToLeft } from "../direction.ts";
import { itemForKey, moveFocus, nextStop } from "./menu-focus.ts";

interface MenuSteps {
  /** A slider in the list has the arrow keys for itself. */
  hasSlider?: boolean;
  /** Out of a submenu; nothing where there is none. */
  goBack?: (() => void) | undefined;
  /** One step out of what is open. */
  escape: () => void;
  /** Closes everything, with the focus where Tab goes on. */
  leave: () => void;
}

/** The item that has the focus, if it has a submenu. */
const focusedParent = () =>
  document.querySelector<HTMLElement>('[role^="menuitem"][aria-haspopup]:focus');

/** What a key does in a menu or submenu; nothing for a key that has no meaning there. */
function stepFor(event: KeyboardEvent<HTMLElement>, steps: MenuSteps): (() => void) | undefined {
  const list = event.currentTarget;
  const [forward, back] = isRightToLeft(list)
    ? ["ArrowLeft", "ArrowRight"]
    : ["ArrowRight", "ArrowLeft"];
  const next = steps.hasSlider ? undefined : itemForKey(list, event.nativeEvent);
  if (next) return () => moveFocus(next);
  const parent = event.key === forward ? focusedParent() : null;
  if (parent) return () => parent.click();
  if (event.key === back) return steps.goBack;
  return event.key === "Escape" ? steps.escape : undefined;
}

/** Moves through a menu by keys. What it uses, nobody outside the menu hears. */
export function onMenuKey(event: KeyboardEvent<HTMLElement>, steps: MenuSteps): void {
  const stop = event.key === "Tab" ? nextStop(event.currentTarget, event.shiftKey) : undefined;
  const step = stop ? () => moveFocus(stop) : stepFor(event, steps);
  if (!step && event.key !== "Tab") return;
  event.stopPropagation();
  // Out of the menu the browser itself moves on.
  if (step) event.preventDefault();
  (step ?? steps.leave)();
}
