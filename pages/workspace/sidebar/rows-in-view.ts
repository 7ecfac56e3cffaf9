import { type RefObject, useLayoutEffect, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { rowHeight, type SidebarRow } from "./sidebar-rows.ts";

/** In pixels: how far beyond the edges rows are drawn, and how far one scrolls until others are. */
const margin = 480;
const step = 240;

interface Places {
  /** Where each row begins. */
  tops: readonly number[];
  height: number;
}

export function placesOf(rows: readonly SidebarRow[]): Places {
  let height = 0;
  const tops = rows.map((row) => {
    const top = height + (row.gap ?? 0);
    height = top + rowHeight(row);
    return top;
  });
  return { tops, height };
}

/** The first row that begins at `top` or below it. */
function firstFrom(tops: readonly number[], top: number): number {
  let low = 0;
  let high = tops.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((tops[middle] ?? 0) < top) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Which rows are worth drawing: those that are in view, and some around them. */
export function useRowsInView(
  scroller: RefObject<HTMLElement | null>,
  rows: readonly SidebarRow[],
): Places & { first: number; last: number } {
  const places = useMemo(() => placesOf(rows), [rows]);
  const [view, setView] = useState({ top: 0, height: window.innerHeight });

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return undefined;
    const read = () => ({
      top: Math.floor(element.scrollTop / step) * step,
      height: element.clientHeight,
    });
    let shown = read();
    const look = () => {
      const now = read();
      if (now.top === shown.top && now.height === shown.height) return;
      shown = now;
      // Before this frame is painted, or its rows would be missing.
      flushSync(() => setView(now));
    };
    const observer = new ResizeObserver(look);
    observer.observe(element);
    element.addEventListener("scroll", look, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", look);
    };
  }, [scroller]);

  const { tops } = places;
  const first = Math.max(0, firstFrom(tops, view.top - margin) - 1);
  return { ...places, first, last: firstFrom(tops, view.top + step + view.height + margin) };
}
