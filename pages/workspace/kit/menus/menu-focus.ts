/** Moving the keyboard's focus among the rows of a menu. */

import { placeForLetter } from "./menu-letters.ts";

const items = '[role="menuitem"], [role="menuitemradio"]';

export const focusQuietly = (element: Element | null | undefined): void => {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true });
};

/** Whoever has chosen something for a message goes on writing it. On a phone the keyboard would cover the page. */
export function afterChoice(opener: Element): Element {
  const isPhone = document.documentElement.dataset.shell === "mobile";
  const isForMessage = !isPhone && opener.closest(".composer-tools") !== null;
  return (isForMessage && document.getElementById("prompt")) || opener;
}

/** Moves the focus within a menu, and scrolls the menu so that it shows. */
export function moveFocus(element: Element | undefined): void {
  focusQuietly(element);
  element?.scrollIntoView({ block: "nearest" });
}

const enabledItems = (list: Element): Element[] =>
  [...list.querySelectorAll(items)].filter((item) => item.ariaDisabled !== "true");

export const firstChoice = (list: Element): Element | undefined =>
  enabledItems(list).find((item) => item.ariaChecked === "true") ?? enabledItems(list)[0];

/** Where the keyboard starts in a menu that has just opened. */
export const firstStop = (list: Element): Element | undefined =>
  list.querySelector('[role="slider"]') ??
  list.querySelector('[role="switch"], .effort-auto') ??
  firstChoice(list);

const nameOf = (item: Element) => (item.querySelector(".menu-label") ?? item).textContent.trim();

/** The item that an arrow key, Home, End or the beginning of its name leads to. */
export function itemForKey(list: Element, event: KeyboardEvent): Element | undefined {
  const all = enabledItems(list);
  const current = all.indexOf(document.activeElement as Element);
  switch (event.key) {
    case "ArrowDown":
      return all[(current + 1) % all.length];
    case "ArrowUp":
      return all.at(current < 0 ? -1 : current - 1);
    case "Home":
      return all[0];
    case "End":
      return all.at(-1);
    default:
      return all[placeForLetter(event, all.map(nameOf), current) ?? -1];
  }
}

/**
 * What Tab leads to inside the menu: controls beside the items, and the items as one stop. Nothing
 * where the way leads out of the menu.
 */
export function nextStop(menu: Element, backwards: boolean): Element | undefined {
  const stops = [...menu.querySelectorAll(`[tabindex="0"], ${items}`)];
  const isItem = (element: Element | undefined) => element?.matches(items) ?? false;
  const current = stops.indexOf(document.activeElement as Element);
  const ahead = backwards ? stops.slice(0, current).toReversed() : stops.slice(current + 1);
  const next = ahead.find((stop) => !(isItem(stops[current]) && isItem(stop)));
  return isItem(next) ? firstChoice(menu) : next;
}
