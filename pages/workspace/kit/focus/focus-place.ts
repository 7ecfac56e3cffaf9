import { focusPrompt } from "../../store/composer/focus-prompt.ts";

/** Where an element stands, so that what takes its place is found when it has gone. */
export interface FocusPlace {
  element: HTMLElement;
  /** Whether a ring was around it: nobody wants one after a click. */
  hasRing: boolean;
  row: HTMLElement | null;
  list: HTMLElement | null;
  /** Of the row in its list. */
  index: number;
  next: Element | null | undefined;
  around: readonly HTMLElement[];
}

const rowSelector = "li, [data-row], .settings-row";

export function focusPlaceOf(element: HTMLElement, hasRing = true): FocusPlace {
  const around: HTMLElement[] = [];
  for (let each = element.parentElement; each; each = each.parentElement) around.push(each);
  const row = element.closest<HTMLElement>(rowSelector);
  const list = row?.parentElement ?? null;
  const index = row && list ? [...list.children].indexOf(row) : -1;
  return { element, hasRing, row, list, index, next: row?.nextElementSibling, around };
}

/** A row that is put elsewhere in its list loses the focus on the way. */
export const wasMoved = ({ row, next }: FocusPlace): boolean => row?.nextElementSibling !== next;

/** Where the row is now, or else the one that has taken its place. */
function heirOfRow({ row, list, index }: FocusPlace): Element | null {
  if (!row || row.isConnected) return row;
  const key = CSS.escape(row.dataset.row ?? "");
  const moved = key && document.querySelector(`[data-row="${key}"]`);
  if (moved) return moved;
  return list?.isConnected ? (list.children[index] ?? list.lastElementChild) : null;
}

/** Of the row that is left: the row itself if it had the focus, the same control, or the first that works. */
function heirInRow(place: FocusPlace): HTMLElement | undefined {
  const row = heirOfRow(place);
  if (!(row instanceof HTMLElement)) return undefined;
  if (row.matches("button") || (place.element === place.row && row.tabIndex >= 0)) return row;
  const controls = [...row.querySelectorAll<HTMLButtonElement | HTMLInputElement>("button, input")];
  const { tooltip } = place.element.dataset;
  const same = controls.find(({ dataset }) => tooltip && dataset.tooltip === tooltip);
  return same ?? controls.find(({ disabled }) => !disabled) ?? controls[0];
}

const regionSelector =
  "[aria-modal=true], #sidebar, .turn, #conversation, .canvas-panel:has([data-autofocus])";

/** What the keys are for in the part of the page that is left. */
function heirInRegion({ around }: FocusPlace): HTMLElement | null {
  const region = around.find((each) => each.isConnected && each.matches(regionSelector));
  const first =
    region?.id === "sidebar"
      ? "[data-row][tabindex='0'], [data-row] [tabindex='0']"
      : "[data-autofocus]";
  // Whoever reads a message stays there.
  if (region?.matches(".turn")) region.tabIndex = -1;
  return region?.querySelector<HTMLElement>(first) ?? region ?? null;
}

/** Gives the focus to the element or its heir, unless that is at work and can't take it yet. */
export function focusAt(place: FocusPlace): boolean {
  const { element, hasRing } = place;
  const near = element.isConnected ? element : heirInRow(place);
  if (near?.matches(":disabled")) return false;
  const heir = near ?? heirInRegion(place);
  const focusVisible = hasRing ? undefined : false;
  if (heir) heir.focus({ preventScroll: true, focusVisible });
  else if (document.documentElement.dataset.shell !== "mobile") focusPrompt();
  if (near !== element) near?.scrollIntoView({ block: "nearest" });
  return true;
}
