import { type Inflate, readZipArchive } from "./archive.ts";
import type { OfficeSheet } from "./office-preview.ts";
import { readOpenSpreadsheet } from "./open-document.ts";
import { columnIndexOf, readWorkbook } from "./workbook.ts";

export interface SpreadsheetOptions {
  inflate: Inflate;
  /** Such as "Sheet1!A1:D20"; all sheets without one. */
  range?: string | undefined;
  maximumLength?: number;
}

/** The cells of a workbook as lines with tabs, sheet by sheet, with the formulas behind them. */
export async function spreadsheetContent(
  bytes: Uint8Array,
  { inflate, range, maximumLength = 200_000 }: SpreadsheetOptions,
): Promise<{ text: string; truncated: boolean }> {
  if (bytes[0] === 0xd0 && bytes[1] === 0xcf) {
    throw new Error("This is a workbook of the old Excel format. Save it as .xlsx first.");
  }
  const archive = await readZipArchive(bytes, inflate);
  const sheets = archive.has("content.xml")
    ? readOpenSpreadsheet(archive)
    : readWorkbook(archive, true).sheets;
  const text = (range ? selected(sheets, range) : sheets).map(textOfSheet).join("\n\n");
  return { text: text.slice(0, maximumLength), truncated: text.length > maximumLength };
}

function textOfSheet({ name, headers, rows }: OfficeSheet): string {
  const lines = [headers, ...rows].map((row) => row.join("\t").trimEnd());
  return `## ${name}\n${lines.join("\n")}`;
}

const rangeForm = /^(?:'?([^!']+)'?!)?\$?([A-Z]{1,3})\$?(\d+)(?::\$?([A-Z]{1,3})\$?(\d+))?$/i;

/** Rows without any cell were left out when the sheet was read, so numbers count those that are there. */
function selected(sheets: readonly OfficeSheet[], range: string): OfficeSheet[] {
  const [, sheet, column = "", row = "", lastColumn = column, lastRow = row] =
    rangeForm.exec(range.trim()) ?? [];
  if (!column) {
    const named = sheets.filter(({ name }) => name === range.trim());
    if (named.length > 0) return named;
    throw new Error("Name a range as in Sheet1!A1:D20.");
  }
  const columns = [columnIndexOf(column), columnIndexOf(lastColumn) + 1] as const;
  return sheets
    .filter(({ name }, index) => (sheet === undefined ? index === 0 : name === sheet))
    .map(({ name, headers, rows }) => {
      const [first = [], ...rest] = [headers, ...rows]
        .slice(Number(row) - 1, Number(lastRow))
        .map((cells) => cells.slice(...columns));
      return { name, headers: first, rows: rest };
    });
}
