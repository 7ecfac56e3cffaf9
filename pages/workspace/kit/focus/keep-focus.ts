import { focusAt, type FocusPlace, focusPlaceOf, wasMoved } from "./focus-place.ts";

const isNowhere = () => document.activeElement === document.body;

/** Whether the element could still have the focus: then somebody has pressed on nothing. */
const isThere = (place: FocusPlace) =>
  place.element.isConnected && !place.element.matches(":disabled") && !wasMoved(place);

/**
 * The one rule for a focus whose element goes, moves, or can't be used while it works: what takes
 * its place has the focus then, and a button that works has it again afterwards. Whoever knows
 * better, like a dialog with its next question, gives the focus in the same moment.
 */
export function keepFocus(): void {
  let hasRing = true;
  let lost: FocusPlace | undefined;
  /** Of a window that isn't in front: there nobody tells when its element goes. */
  let left: FocusPlace | undefined;

  const goOn = () => {
    if (lost && isNowhere() && !focusAt(lost)) return;
    lost = undefined;
    changes.disconnect();
  };
  const changes = new MutationObserver(goOn);
  const lose = (place: FocusPlace) => {
    lost = place;
    const what = { subtree: true, childList: true, attributeFilter: ["disabled"] };
    changes.observe(document.body, what);
    goOn();
  };

  document.addEventListener("focusin", ({ target }) => {
    hasRing = target instanceof Element && target.matches(":focus-visible");
  });
  document.addEventListener("focusout", ({ target, relatedTarget }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return;
    const place = focusPlaceOf(target, hasRing);
    // Only then does one see whether it has gone.
    queueMicrotask(() => {
      if (!isNowhere()) left = place;
      else if (!isThere(place)) lose(place);
    });
  });
  window.addEventListener("focus", () => {
    if (left && isNowhere() && !isThere(left)) lose(left);
    left = undefined;
  });
}
