import { type RefObject, useEffect, useState } from "react";

/** Pixels that are hidden at a side without anybody missing them. */
const slack = 2;

/** To which sides a row can be scrolled. */
export function useOverflow(row: RefObject<HTMLElement | null>, count: number) {
  const [overflow, setOverflow] = useState({ left: false, right: false });
  useEffect(() => {
    const { current } = row;
    if (!current) return undefined;
    const measure = () => {
      // From right to left, the way scrolled is counted below zero.
      const { scrollLeft, scrollWidth, clientWidth } = current;
      const hidden = scrollWidth - clientWidth;
      const isMirrored = getComputedStyle(current).direction === "rtl";
      const left = isMirrored ? hidden + scrollLeft : scrollLeft;
      const next = { left: left > slack, right: left < hidden - slack };
      setOverflow((last) => (last.left === next.left && last.right === next.right ? last : next));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(current);
    current.addEventListener("scroll", measure, { passive: true });
    return () => {
      observer.disconnect();
      current.removeEventListener("scroll", measure);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- more of them are longer
  }, [row, count]);
  return overflow;
}
