import { type RefObject, useEffect } from "react";

/** Turns the wheel's way down into one to the side, in a row that is longer than its place. */
export function useSidewaysWheel(row: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const { current } = row;
    const onWheel = (event: WheelEvent) => {
      if (!current || current.scrollWidth <= current.clientWidth) return;
      const isSideways = Math.abs(event.deltaX) > Math.abs(event.deltaY);
      // React's own listeners are passive, and could not keep the page still.
      event.preventDefault();
      current.scrollLeft += isSideways ? event.deltaX : event.deltaY;
    };
    current?.addEventListener("wheel", onWheel, { passive: false });
    return () => current?.removeEventListener("wheel", onWheel);
  }, [row]);
}

/** Only the row itself moves, and nothing around it. */
export function bringToMiddle(row: HTMLElement | null, selector: string): void {
  const shown = row?.querySelector(selector)?.getBoundingClientRect();
  if (!row || !shown || row.scrollWidth <= row.clientWidth) return;
  const { left, width } = row.getBoundingClientRect();
  row.scrollLeft += shown.left + shown.width / 2 - left - width / 2;
}
