/** Pictures that stand side by side, all of one height. */
export interface ImageRow {
  /** Their places in the list. */
  indexes: number[];
  height: number;
}

/** Heights in pixels. */
export interface RowHeights {
  target: number;
  min: number;
  max: number;
}

const sumOf = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0);

/** Lays pictures out in rows that fill the width. `ratios` are their widths over their heights. */
export function justifiedImageRows(
  ratios: readonly number[],
  width: number,
  gap = 8,
  heights?: RowHeights,
): ImageRow[] {
  const target = heights?.target ?? (width < 480 ? 150 : 185);
  const most = heights?.max ?? 240;
  const ratioOf = (indexes: readonly number[]) => sumOf(indexes.map((index) => ratios[index] ?? 1));
  /** The height at which pictures fill the width. */
  const fit = (indexes: readonly number[]) =>
    (width - gap * (indexes.length - 1)) / ratioOf(indexes);
  const isTooLow = (indexes: readonly number[]) =>
    heights !== undefined && fit(indexes) < heights.min;
  const rowOf = (indexes: number[], cap: number): ImageRow => ({
    indexes,
    height: Math.min(cap, fit(indexes)),
  });
  const lastCap = (indexes: readonly number[]) => (heights && indexes.length > 1 ? most : target);

  const rows: ImageRow[] = [];
  let open: number[] = [];
  const close = (cap: number) => {
    if (open.length > 0) rows.push(rowOf(open, cap));
    open = [];
  };
  for (const index of ratios.keys()) {
    if (open.length > 0 && isTooLow([...open, index])) close(most);
    open.push(index);
    if (fit(open) <= target) close(most);
  }
  close(lastCap(open));

  const [before, last] = rows.slice(-2).map(({ indexes }) => indexes);
  if (!before || !last) return rows;
  const joined = [...before, ...last];
  if (heights && last.length === 1 && !isTooLow(joined)) {
    return [...rows.slice(0, -2), rowOf(joined, most)];
  }
  // A last row of a few small pictures takes some from the row before.
  let split = before.length;
  const isSparse = (indexes: readonly number[]) => ratioOf(indexes) * target < width * 0.65;
  while (split > 2 && isSparse(joined.slice(split)) && !isTooLow(joined.slice(split - 1))) split--;
  const cap = (indexes: readonly number[]) => (indexes.length === 1 && !heights ? target : most);
  const balanced = [joined.slice(0, split), joined.slice(split)];
  return [...rows.slice(0, -2), ...balanced.map((indexes) => rowOf(indexes, cap(indexes)))];
}

export interface ImageSize {
  width: number;
  height: number;
}

/** How large a picture is that stands alone: never larger than it is, and never the whole window. */
export function singleImageSize(
  ratio: number,
  width: number,
  naturalWidth?: number,
  viewportHeight = 900,
): ImageSize {
  const most = Math.min(520, Math.max(220, viewportHeight * 0.6));
  const own =
    naturalWidth && naturalWidth > 0 && Number.isFinite(naturalWidth) ? naturalWidth : width;
  const shown = Math.min(width, own, most * ratio);
  return { width: shown, height: shown / ratio };
}
