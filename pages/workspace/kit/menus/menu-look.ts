import { isProjectMenu, sliderOf } from "./menu-items.ts";
import type { MenuRow } from "./menu-items.ts";

const hasClass = (element: Element, ...names: string[]) =>
  names.some((name) => element.classList.contains(name));

/** The lists of what a chat has made: long, and searched by eye. */
export const isSwitcher = (anchor: Element): boolean =>
  hasClass(anchor, "canvas-switcher-btn", "artifact-project-files-btn");

/** The class that tells the style sheet what kind of menu this is. */
export function menuLook(anchor: Element, rows: readonly MenuRow[]): string {
  if (isSwitcher(anchor)) return "canvas-switcher-popover";
  if (hasClass(anchor, "select-field")) return "select-field-popover";
  if (hasClass(anchor, "select")) return "select-popover";
  if (sliderOf(rows)) return "effort-popover";
  if (hasClass(anchor, "model-chip")) return "model-popover";
  if (hasClass(anchor, "agent-chip")) return "agent-popover";
  return isProjectMenu(rows) ? "project-popover" : "";
}
