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
  /** What has gone or is at work, or may go unseen: while a frame or another window has the keys, no event tells it. */
  let lost: FocusPlace | undefined;

  const goOn = () => {
    if (lost && document.activeElement === lost.element) return;
    if (lost && isNowhere() && !focusAt(lost)) return;
    forget();
  };
  const changes = new MutationObserver(goOn);
  const forget = () => {
    lost = undefined;
    changes.disconnect();
  };
  const watch = (place: FocusPlace) => {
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
      if (isNowhere() && !isThere(place)) watch(place);
    });
  });
  window.addEventListener("blur", () => {
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && !isNowhere()) {
      watch(focusPlaceOf(activeElement, hasRing));
    }
  });
  window.addEventListener("focus", () => {
    if (lost && isThere(lost)) forget();
  });
}
