import { rowWindow, type RowWindow, type ScrollView } from "../tabs/scroll-view.ts";

/** All rows are as high, in pixels, so that nobody needs to draw one to know where it stands. */
export const rowHeight = 28;
/** Columns are drawn so far beyond what is in sight, in pixels. */
const spareWidth = 240;

/** What is drawn of a table. */
export interface GridWindow extends RowWindow, Record<string, number> {
  firstColumn: number;
  endColumn: number;
}

/** `starts` has where each column begins, and where the last one ends. */
export function gridWindow(
  view: ScrollView,
  starts: readonly number[],
  rowCount: number,
): GridWindow {
  const columns = starts.length - 1;
  const before = countWhile(starts, (start) => start <= view.left - spareWidth);
  return {
    ...rowWindow(view, rowHeight, rowCount),
    firstColumn: Math.max(0, Math.min(before - 1, columns - 1)),
    endColumn: Math.min(
      columns,
      countWhile(starts, (start) => start < view.left + view.width + spareWidth),
    ),
  };
}

/** How many of sorted numbers come before the first that doesn't hold. */
function countWhile(sorted: readonly number[], holds: (value: number) => boolean): number {
  let [low, high] = [0, sorted.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(sorted[middle] ?? 0)) low = middle + 1;
    else high = middle;
  }
  return low;
}
