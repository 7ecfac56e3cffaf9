import { type RefObject, useEffect, useMemo, useState } from "react";
import { isRightToLeft } from "../../kit/direction.ts";

/** The part of a long thing that is in sight, in pixels from where it begins. */
export interface ScrollView {
  top: number;
  left: number;
  width: number;
  height: number;
}

/** Until a pane was measured: as large as the last one, so that it is drawn but once. */
let firstView: ScrollView = { top: 0, left: 0, width: 1200, height: 900 };

type Part = Readonly<Record<string, number>>;

const isSame = (one: Part, other: Part) =>
  Object.entries(one).every(([name, value]) => other[name] === value);

/**
 * What `select` finds to draw of the view, while `pane` scrolls. Whoever uses it is drawn again only when that is
 * something else.
 */
export function useScrollView<Selected extends Part>(
  pane: RefObject<HTMLElement | null>,
  select: (view: ScrollView) => Selected,
): Selected {
  const [view, setView] = useState(firstView);
  useEffect(() => {
    const { current } = pane;
    if (!current) return undefined;
    const measure = () => {
      const { scrollTop, scrollLeft, clientWidth, clientHeight } = current;
      const next = {
        top: scrollTop,
        // From right to left, the way scrolled is counted below zero.
        left: isRightToLeft(current) ? -scrollLeft : scrollLeft,
        width: clientWidth,
        height: clientHeight,
      };
      firstView = { ...next, top: 0, left: 0 };
      setView((last) => (isSame(select(last), select(next)) ? last : next));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(current);
    current.addEventListener("scroll", measure, { passive: true });
    return () => {
      observer.disconnect();
      current.removeEventListener("scroll", measure);
    };
  }, [pane, select]);
  return useMemo(() => select(view), [select, view]);
}

export interface RowWindow {
  first: number;
  /** The first that isn't drawn any more. */
  end: number;
}

/** Drawn beyond what is in sight, and in steps: not each pixel of a scroll makes other rows. */
const spareRows = 8;

/** Of rows that are all as high. */
export function rowWindow(
  { top, height }: ScrollView,
  rowHeight: number,
  count: number,
): RowWindow {
  const step = Math.floor(top / rowHeight / spareRows) * spareRows;
  const first = Math.max(0, Math.min(step - spareRows, count - 1));
  return { first, end: Math.min(count, step + Math.ceil(height / rowHeight) + 2 * spareRows) };
}
