import { textStart } from "@zundra/protocol/values";
import { MediaInputError } from "../media-input-error.ts";
import type { OfficeArchive } from "./archive.ts";
import { openSheets } from "./open-document.ts";
import { columnIndexOf, columnName, mostColumns, type Sheet } from "./sheet.ts";
import { workbookSheets } from "./workbook.ts";

/** Rows are counted from 1, columns from 0; both ends belong to it. */
interface Area {
  top: number;
  bottom: number;
  left: number;
  right: number;
}

const whole: Area = { top: 1, bottom: Infinity, left: 0, right: mostColumns - 1 };

interface Part {
  text: string;
  isCut: boolean;
}

/**
 * The cells of a spreadsheet as lines with tabs, sheet by sheet, each with its row's number and below its column's
 * letter. What `maximumLength` leaves out is named, with the range that brings it.
 */
export function spreadsheetText(
  archive: OfficeArchive,
  range: string | undefined,
  maximumLength: number,
): { text: string; truncated: boolean } {
  const sheets = archive.has("content.xml") ? openSheets(archive) : workbookSheets(archive, true);
  if (sheets.length === 0) throw new MediaInputError("This file has no sheet that can be read.");
  const { wanted, area } = range ? selected(sheets, range) : { wanted: sheets, area: whole };
  const parts: Part[] = [];
  let room = maximumLength;
  for (const sheet of wanted) {
    const part = textOfSheet(sheet, area, room);
    room -= part.text.length;
    parts.push(part);
  }
  return {
    text: parts.map(({ text }) => text).join("\n\n"),
    truncated: parts.some(({ isCut }) => isCut),
  };
}

function textOfSheet({ name, rows }: Sheet, area: Area, room: number): Part {
  const lines: string[] = [];
  let width = 0;
  let length = 0;
  let rest = 0;
  for (const { number, cells } of rows()) {
    if (number > area.bottom) break;
    if (number < area.top) continue;
    const shown = cells().slice(area.left, area.right + 1);
    const line = shown.map(oneLine).join("\t").trimEnd();
    if (!line) continue;
    length += line.length + 8;
    width = Math.max(width, shown.length);
    if (length > room) {
      rest = number;
      // A row that is longer than all that can be told still shows its beginning.
      if (lines.length === 0 && room > 1_000) lines.push(`${number}\t${textStart(line, room)}[…]`);
      break;
    }
    lines.push(`${number}\t${line}`);
  }
  const letters = Array.from({ length: width }, (_, column) => columnName(area.left + column));
  const table = lines.length > 0 ? [["", ...letters].join("\t"), ...lines] : [];
  const note = rest > 0 ? [restNote(name, rest, lines.length, area, width)] : [];
  const content = [...table, ...note];
  const text = content.length > 0 ? content.join("\n") : "[Nothing stands in these cells.]";
  return { text: `## ${name}\n${text}`, isCut: rest > 0 };
}

/** Line ends and tabs in a cell would make others of one. */
const oneLine = (text: string) =>
  /[\t\r\n]/.test(text) ? text.replace(/\r\n?|\n/g, "\\n").replaceAll("\t", " ") : text;

function restNote(name: string, from: number, shown: number, area: Area, width: number): string {
  const sheet = /^\w+$/.test(name) ? name : `'${name.replaceAll("'", "''")}'`;
  const to = Math.min(area.bottom, from + Math.max(shown, 100) - 1);
  const [left, right] = [columnName(area.left), columnName(area.left + width - 1)];
  return `[Left out from row ${from} on. Read on with the range ${sheet}!${left}${from}:${right}${to}.]`;
}

const rangeForm = /^\$?([A-Z]{1,3})\$?(\d+)(?::\$?([A-Z]{1,3})\$?(\d+))?$/i;

/** Takes "Sheet1!A1:D20", "A1:D20" for the first sheet, or the name of one. */
function selected(sheets: readonly Sheet[], range: string): { wanted: Sheet[]; area: Area } {
  const text = range.trim();
  const named = sheetNamed(sheets, text);
  if (named) return { wanted: [named], area: whole };
  const end = text.lastIndexOf("!");
  const sheet = end < 0 ? sheets[0] : sheetNamed(sheets, text.slice(0, end));
  const [, column, row, lastColumn = column, lastRow = row] =
    rangeForm.exec(text.slice(end + 1)) ?? [];
  if (!sheet || !column || !lastColumn) {
    const names = sheets.map(({ name }) => name).join(", ");
    throw new MediaInputError(`Name a range as in Sheet1!A1:D20. The sheets are: ${names}.`);
  }
  const columns = [column, lastColumn].map(columnIndexOf);
  const numbers = [row, lastRow].map(Number);
  const area = {
    top: Math.min(...numbers),
    bottom: Math.max(...numbers),
    left: Math.min(...columns),
    right: Math.max(...columns),
  };
  return { wanted: [sheet], area };
}

function sheetNamed(sheets: readonly Sheet[], given: string): Sheet | undefined {
  const name = given
    .replace(/^'(.*)'$/s, "$1")
    .replaceAll("''", "'")
    .toLowerCase();
  return sheets.find((sheet) => sheet.name.toLowerCase() === name);
}
