import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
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

/** In pixels: what of the list one sees, and a little more. */
interface View {
  top: number;
  bottom: number;
}

/** A row where it is drawn. */
export interface DrawnRow {
  row: SidebarRow;
  top: number;
  /** Where it stands in the document: as it will be drawn soon. */
  order: number;
}

const viewOf = ({ scrollTop, clientHeight }: HTMLElement): View => ({
  top: Math.floor(scrollTop / step) * step,
  bottom: Math.ceil((scrollTop + clientHeight) / step) * step,
});

/** What the browser has painted last. */
export interface Painted {
  view: View;
  rows: readonly DrawnRow[];
}

/** Out of sight: a row is made there before it is shown. */
const aside = -10_000;

const isSame = (one: Painted, other: Painted) =>
  one.view === other.view &&
  one.rows.length === other.rows.length &&
  one.rows.every(({ row, top }, at) => row === other.rows[at]?.row && top === other.rows[at].top);

/**
 * What the next frame draws: rows in view first, then those around. Many new ones at once would hold up
 * the page, so at most `newAtOnce` are made in a frame. Where they push away what one sees, all of that
 * stays until they are made. Whoever scrolls gets at once what comes into view.
 */
export function rowsToDraw(
  before: Painted,
  { rows, tops }: Pick<Places, "tops"> & { rows: readonly SidebarRow[] },
  view: View,
  newAtOnce: number,
): Painted {
  const made = new Set(before.rows.map(({ row }) => row.key));
  let room = newAtOnce;
  const take = (first: number, end: number, isAll = false): DrawnRow[] =>
    rows.slice(first, end).flatMap((row, at) => {
      const isMade = made.has(row.key);
      if (!isMade && !isAll && room <= 0) return [];
      if (!isMade) room -= 1;
      const top = tops[first + at] ?? 0;
      return { row, top, order: top };
    });
  const first = Math.max(0, firstFrom(tops, view.top) - 1);
  const end = firstFrom(tops, view.bottom);
  const seen = take(first, end, view !== before.view);
  const below = take(end, firstFrom(tops, view.bottom + margin));
  const above = take(Math.max(0, firstFrom(tops, view.top - margin) - 1), first);
  const drawn = [...above, ...seen, ...below];

  const places = new Map(drawn.map(({ row, top }) => [row.key, top]));
  const stays = ({ row, top }: DrawnRow) =>
    top + rowHeight(row) <= view.top || top >= view.bottom || places.get(row.key) === top;
  const isReady = seen.length === end - first || before.rows.every(stays);
  const held = before.rows.flatMap((known) => {
    const order = places.get(known.row.key);
    return order === undefined && known.top === aside
      ? []
      : { ...known, order: order ?? known.top };
  });
  const coming = drawn
    .filter(({ row }) => !made.has(row.key))
    .map((row) => ({ ...row, top: aside }));
  const next = { view, rows: isReady ? drawn : [...held, ...coming] };
  return isSame(before, next) ? before : next;
}

/**
 * How far what one sees of the list has moved, in pixels. A row may have gone elsewhere by itself, so the
 * first few are asked.
 */
function shiftOf(
  { view, rows: drawn }: Painted,
  { rows, tops }: Pick<Places, "tops"> & { rows: readonly SidebarRow[] },
): number {
  const seen = drawn.filter(({ top }) => top >= view.top && top < view.bottom);
  const shifts = seen.slice(0, 3).flatMap(({ row, top }) => {
    const now = tops[rows.findIndex(({ key }) => key === row.key)];
    return now === undefined ? [] : now - top;
  });
  return shifts.toSorted((a, b) => Math.abs(a) - Math.abs(b))[0] ?? 0;
}

/** So many take the browser a few milliseconds. */
const newAtOnce = 8;

/** The rows that are worth drawing: those in view and some around them, step by step. */
export function useRowsInView(
  scroller: RefObject<HTMLElement | null>,
  rows: readonly SidebarRow[],
): Places & { drawn: readonly DrawnRow[] } {
  const places = useMemo(() => placesOf(rows), [rows]);
  const [view, setView] = useState<View>(() => ({ top: 0, bottom: window.innerHeight }));

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return undefined;
    let shown = viewOf(element);
    const look = () => {
      const now = viewOf(element);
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

  const [painted, setPainted] = useState<Painted>({ view, rows: [] });
  const next = useMemo(
    // Nobody waits for a hidden page, and it has no frames.
    () => rowsToDraw(painted, { rows, ...places }, view, document.hidden ? Infinity : newAtOnce),
    [painted, rows, places, view],
  );

  const drawn = useRef({ places, rows: next.rows });
  useLayoutEffect(() => {
    const element = scroller.current;
    if (places === drawn.current.places) return;
    drawn.current.places = places;
    // Who is at the beginning wants to see what is new.
    if (!element || view.top === 0) return;
    const { scrollTop, clientHeight } = element;
    const seen = { top: scrollTop, bottom: scrollTop + clientHeight };
    const shift = shiftOf({ view: seen, rows: drawn.current.rows }, { rows, ...places });
    if (shift === 0) return;
    element.scrollBy({ top: shift, behavior: "instant" });
    setView(viewOf(element));
  }, [scroller, rows, places, view]);
  useLayoutEffect(() => {
    drawn.current.rows = next.rows;
  }, [next]);

  useEffect(() => {
    if (next === painted) return undefined;
    const frame = requestAnimationFrame(() => setPainted(next));
    return () => cancelAnimationFrame(frame);
  }, [next, painted]);
  return { ...places, drawn: next.rows };
}
