import type { OfficeArchive } from "./archive.ts";
import { type OfficeSheet, sameWidth, type WorkbookPreview } from "./office-preview.ts";
import type { Sheet } from "./sheet.ts";
import { workbookSheets } from "./workbook.ts";

const mostSheets = 16;
const mostRows = 1000;
const mostColumns = 64;
const mostTextRows = 500;

/** As much of a workbook as people look at: rows without anything are left out. */
export function readWorkbook(archive: OfficeArchive): WorkbookPreview {
  const sheets = workbookSheets(archive, false).slice(0, mostSheets).map(readSheet);
  return { sheets, content: sheets[0] ? commaSeparated(sheets[0]) : "" };
}

function readSheet({ name, rows: all }: Sheet): OfficeSheet {
  const rows: string[][] = [];
  for (const { cells } of all()) {
    const row = cells().slice(0, mostColumns);
    if (row.some(Boolean)) rows.push(row);
    if (rows.length === mostRows) break;
  }
  const [first, ...rest] = sameWidth(rows);
  if (!first) return { name, headers: ["Column 1"], rows: [] };
  const headers = first.map((text, column) => text || `Column ${column + 1}`);
  return { name, headers, rows: rest };
}

function commaSeparated({ headers, rows }: OfficeSheet): string {
  return [headers, ...rows.slice(0, mostTextRows)]
    .map((row) => row.map(quoted).join(","))
    .join("\n");
}

const quoted = (text: string) => (/[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
