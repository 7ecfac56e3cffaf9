import { focusAt, type FocusPlace, focusPlaceOf, wasMoved } from "./focus-place.ts";

const isNowhere = () => document.activeElement === document.body;

/**
 * The one rule for a focus whose element goes, moves, or can't be used while it works: what takes
 * its place has the focus then, and a button that works has it again afterwards. Whoever knows
 * better, like a dialog with its next question, gives the focus in the same moment.
 */
export function keepFocus(): void {
  let hasRing = true;
  let lost: FocusPlace | undefined;

  const goOn = () => {
    if (lost && isNowhere() && !focusAt(lost)) return;
    lost = undefined;
    changes.disconnect();
  };
  const changes = new MutationObserver(goOn);

  document.addEventListener("focusin", ({ target }) => {
    hasRing = target instanceof Element && target.matches(":focus-visible");
  });
  document.addEventListener("focusout", ({ target, relatedTarget }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return;
    const place = focusPlaceOf(target, hasRing);
    // Only then does one see whether it has gone, or whether somebody pressed on nothing.
    queueMicrotask(() => {
      const isThere = target.isConnected && !target.matches(":disabled") && !wasMoved(place);
      if (isThere || !isNowhere()) return;
      lost = place;
      const what = { subtree: true, childList: true, attributeFilter: ["disabled"] };
      changes.observe(document.body, what);
      goOn();
    });
  });
}
