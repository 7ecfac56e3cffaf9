import type { TableData } from "../../facts/artifacts/tables.ts";
import { documentLanguage } from "../../store/page/language-preference.ts";

const numeral = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)$/;

/** Telephone numbers, postcodes and long numbers count nothing, and lose digits when they are taken for amounts. */
const codeNumber = /^(?:[+-]?0\d|\+\d{7}|[+-]?\d{16})/;

/** The number in a cell, whatever stands around it: "$1,200" is 1200, "12%" is 12. */
export function parseGridNumber(text: string, hasDecimalComma = false): number | undefined {
  const bare = text.replace(hasDecimalComma ? /[$¥€£.%\s]/g : /[$¥€£,%\s]/g, "").replace(",", ".");
  const value = numeral.test(bare) && !codeNumber.test(bare) ? Number(bare) : Number.NaN;
  return Number.isFinite(value) ? value : undefined;
}

const summary =
  /^(?:(?:total|totals|subtotal|sum|average|avg|mean)(?!\w)|合计|总计|小计|平均|均值)/i;

/** A row that sums up others must not be added to them. */
export const isSummaryRow = (row: readonly string[]): boolean =>
  summary.test(row.find((cell) => cell.trim())?.trim() ?? "");

const words = (list: string) => new RegExp(`\\b(?:${list})\\b`);
const identifier = words(
  "id|year|yr|zip|postcode|phone|telephone|tel|mobile|fax|isbn|ean|port|code|idx|index|rank|step|version",
);
const share = words("pct|percent|rate|growth|margin|yoy|mom|qoq|share|ratio|ctr|cvr|roi");
const money = words(
  "usd|rev|revenue|price|cost|amount|budget|arr|mrr|gmv|salary|fee|profit|sales|arpu|ltv|cac",
);

/** A number as people write it; the name of its column tells whether it is money or a share. */
export function formatGridNumber(
  given: string,
  header: string,
  isNumeric: boolean,
  language = documentLanguage(),
): string {
  const text = given.trim();
  if (!isNumeric || !numeral.test(text)) return text;
  const value = parseGridNumber(text);
  const name = header.toLowerCase();
  if (value === undefined || text.startsWith("+") || identifier.test(name)) return text;
  const size = Math.abs(value);
  const isShare = share.test(name) && size <= 1 && text.includes(".");
  // Rounded, nothing would be left of it.
  if (value !== 0 && size < (isShare ? 0.001 : 0.01)) return text;
  if (isShare) return `${(value * 100).toFixed(1).replace(/\.0$/, "")}%`;
  const digits = Number.isInteger(value) ? 0 : 2;
  const isMoney = money.test(name);
  const amount = (isMoney ? size : value).toLocaleString(language, {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
  return isMoney ? `${value < 0 ? "-" : ""}$${amount}` : amount;
}

/** What the file says, where the cell shows less. */
export const roundedFrom = (stored: string, shown: string): string | undefined =>
  shown !== stored.trim() && /\.\d{3}/.test(stored) ? stored : undefined;

const sampledRows = 50;

/** Which columns hold numbers, as their first rows tell. */
export function numericColumns({ headers, rows, hasDecimalComma }: TableData): boolean[] {
  const sample = rows.slice(0, sampledRows);
  return headers.map((_header, column) => {
    const filled = sample.map((row) => row[column]?.trim()).filter((cell) => cell);
    const numbers = filled.filter(
      (cell) => parseGridNumber(cell ?? "", hasDecimalComma) !== undefined,
    );
    return filled.length > 0 && numbers.length >= filled.length * 0.7;
  });
}

export interface GridSort {
  column: number;
  isDescending: boolean;
}

/** First ascending, then descending, then as the table has them. */
export function sortAfterClick(sort: GridSort | undefined, column: number): GridSort | undefined {
  if (sort?.column !== column) return { column, isDescending: false };
  return sort.isDescending ? undefined : { column, isDescending: true };
}

type Rows = TableData["rows"];

export function visibleRows(
  { rows, hasDecimalComma }: TableData,
  filter: string,
  sort: GridSort | undefined,
  language = documentLanguage(),
): Rows {
  const wanted = filter.trim().toLowerCase();
  const found = wanted
    ? rows.filter((row) => row.some((cell) => cell.toLowerCase().includes(wanted)))
    : rows;
  if (!sort) return found;
  const { column, isDescending } = sort;
  const { compare } = new Intl.Collator(language);
  const way = isDescending ? -1 : 1;
  return found
    .map((row) => {
      const text = row[column] ?? "";
      return { row, text, value: parseGridNumber(text, hasDecimalComma) };
    })
    .toSorted((a, b) => {
      const isNumeric = a.value !== undefined && b.value !== undefined;
      return way * (isNumeric ? (a.value ?? 0) - (b.value ?? 0) : compare(a.text, b.text));
    })
    .map(({ row }) => row);
}

export interface GridStats {
  column: number;
  sum: number;
  average: number;
}

/** Of the sorted column, or else of the first that holds amounts. */
export function statsOf(
  { headers, rows: all, hasDecimalComma }: TableData,
  isNumeric: readonly boolean[],
  sort: GridSort | undefined,
  rows: Rows = all,
): GridStats | undefined {
  const isSummed = (at: number) =>
    isNumeric[at] && !identifier.test(headers[at]?.toLowerCase() ?? "");
  const column = [...(sort ? [sort.column] : []), ...headers.keys()].find(isSummed) ?? -1;
  if (column < 0) return undefined;
  let sum = 0;
  let count = 0;
  for (const row of rows) {
    const value = parseGridNumber(row[column] ?? "", hasDecimalComma);
    if (value === undefined || isSummaryRow(row)) continue;
    sum += value;
    count += 1;
  }
  return count > 0 ? { column, sum, average: sum / count } : undefined;
}
