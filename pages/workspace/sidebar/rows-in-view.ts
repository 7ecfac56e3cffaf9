import { type RefObject, useEffect, useLayoutEffect, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { rowHeight, type SidebarRow } from "./sidebar-rows.ts";

/** In pixels: how far beyond the edges rows are drawn, and how far one scrolls until others are. */
const margin = 480;
const step = 120;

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

interface Range {
  first: number;
  /** The one behind the last. */
  end: number;
}

/**
 * Which rows are worth drawing: those that are in view, and some around them. `isDrawn` leaves out
 * those around until the others are painted, since many new rows at once would hold up the page.
 */
export function useRowsInView(
  scroller: RefObject<HTMLElement | null>,
  rows: readonly SidebarRow[],
): Places & Range & { isDrawn: (place: number) => boolean } {
  const places = useMemo(() => placesOf(rows), [rows]);
  const [view, setView] = useState({ top: 0, bottom: window.innerHeight });

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return undefined;
    const read = () => ({
      top: Math.floor(element.scrollTop / step) * step,
      bottom: Math.ceil((element.scrollTop + element.clientHeight) / step) * step,
    });
    let shown = read();
    const look = () => {
      const now = read();
      if (now.top === shown.top && now.bottom === shown.bottom) return;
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
  const rangeOf = (top: number, bottom: number): Range => ({
    first: Math.max(0, firstFrom(tops, top) - 1),
    end: firstFrom(tops, bottom),
  });
  const seen = rangeOf(view.top, view.bottom);
  const { first, end } = rangeOf(view.top - margin, view.bottom + margin);

  const [painted, setPainted] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    const near = new Set(rows.slice(first, end).map(({ key }) => key));
    const timer = setTimeout(() => setPainted(near));
    return () => clearTimeout(timer);
  }, [rows, first, end]);

  const isDrawn = (place: number) =>
    (place >= seen.first && place < seen.end) || painted.has(rows[place]?.key ?? "");
  return { ...places, first, end, isDrawn };
}
