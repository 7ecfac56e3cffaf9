import type { TableData } from "../../facts/artifacts/tables.ts";
import { formatGridNumber } from "./grid-values.ts";

const widths = { least: 56, most: 320, padding: 26, sortMark: 12 };
/** So many cells tell how wide all are. */
const sampledCells = 40_000;

const longest = (texts: readonly string[]) =>
  texts.reduce((found, text) => (text.length > found.length ? text : found), "");

/** Measures texts as the page would draw them. */
function textMeasure(): (text: string) => number {
  const context = document.createElement("canvas").getContext("2d");
  const { fontFamily, fontSize } = getComputedStyle(document.body);
  // Of the weight of a header, which is the widest.
  if (context) context.font = `500 ${fontSize} ${fontFamily}`;
  return (text) => context?.measureText(text).width ?? text.length * 7;
}

/** Where each column begins, in pixels, and where the last one ends. */
export function columnStarts(
  { headers, rows }: TableData,
  isNumeric: readonly boolean[],
): number[] {
  const measure = textMeasure();
  const sample = rows.slice(0, Math.max(5, Math.min(200, sampledCells / headers.length)));
  const starts = [0];
  for (const [column, header] of headers.entries()) {
    const cells = sample.map((row) =>
      formatGridNumber(row[column] ?? "", header, isNumeric[column] ?? false).slice(0, 60),
    );
    const text = Math.max(measure(longest(cells)), measure(header.slice(0, 60)) + widths.sortMark);
    const width = Math.min(widths.most, Math.max(widths.least, text + widths.padding));
    starts.push((starts.at(-1) ?? 0) + Math.ceil(width));
  }
  return starts;
}
