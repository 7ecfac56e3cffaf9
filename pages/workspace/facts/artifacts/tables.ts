import { isRecord } from "@zundra/protocol/values";

/** The first row and the others. Rows may be shorter or longer than the first. */
export interface TableData {
  headers: string[];
  rows: string[][];
  /** Numbers are written as in "1.234,50". */
  hasDecimalComma?: boolean;
}

/** Excel writes semicolons where the comma is the decimal sign. */
function separatorOf(text: string): string {
  const [line = ""] = text.split(/\r?\n|\r/, 1);
  const names = line.replace(/"[^"]*"/g, "");
  const count = (mark: string) => names.split(mark).length - 1;
  if (count(";") > count(",") && count("\t") === 0) return ";";
  return count("\t") > 0 && count(",") === 0 ? "\t" : ",";
}

/** A whole field in quotes. A quote inside is doubled, or has more of the field behind it. */
function quotedField(separator: string): RegExp {
  const blanks = separator === "\t" ? " *" : String.raw`[^\S\r\n]*`;
  const end = String.raw`${blanks}(?:${separator === "\t" ? "\\t" : separator}|[\r\n]|$)`;
  return new RegExp(String.raw`${blanks}"([^"]*(?:"(?:"|(?!"|${end}))[^"]*)*)"(?=${end})`, "y");
}

/**
 * Reads text that is separated by commas, semicolons or tabs. Quotes count only around a whole field: any other is a
 * character like others, such as the inches of a screen.
 */
export function parseDelimitedTable(given: string, delimiter?: string): TableData {
  // A tab at the start is an empty name, as above the row numbers that many programs write.
  const text = given.trimEnd().replace(/^[^\S\t]+/, "");
  const separator = delimiter ?? separatorOf(text);
  const quoted = quotedField(separator);
  let hasQuoted = true;
  const quotedAt = (index: number): string | undefined => {
    quoted.lastIndex = index;
    const content = quoted.exec(text)?.[1];
    // From here on none is closed: to look again for each field would take ages.
    if (content === undefined && text.charAt(index) === '"') hasQuoted = false;
    return content?.replaceAll('""', '"');
  };

  const rows: string[][] = [];
  let row: string[] = [];
  for (let index = 0; index <= text.length; index += 1) {
    const content = hasQuoted ? quotedAt(index) : undefined;
    const start = index;
    if (content !== undefined) index = quoted.lastIndex;
    while (index < text.length && !`${separator}\r\n`.includes(text.charAt(index))) index += 1;
    row.push((content ?? text.slice(start, index)).trim());
    if (text.charAt(index) === separator) continue;
    if (row.some(Boolean)) rows.push(row);
    row = [];
  }
  const [headers = [], ...others] = rows;
  const hasDecimalComma = separator === ";" && others.some((cells) => cells.some(isDecimal));
  return { headers, rows: others, ...(hasDecimalComma && { hasDecimalComma }) };
}

/** "1.234,50 €" */
const isDecimal = (cell: string) => /^\D{0,4}\d[\d.]*,\d+\D{0,4}$/.test(cell);

const rowMembers = ["data", "rows", "items", "records", "results"];

/** So many records tell the columns of all. */
const recordsForColumns = 50;

const cellText = (value: unknown): string => {
  if (value == null) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
};

/** Reads JSON that holds rows; nothing for any other text. */
export function parseJsonTable(text: string): TableData | undefined {
  const list = rowsOf(text);
  const first: unknown = list?.[0];
  if (!list || first === undefined) return undefined;
  if (Array.isArray(first)) {
    return {
      headers: first.map((cell, index) => (cell == null ? `Col ${index + 1}` : cellText(cell))),
      rows: list.slice(1).map((row) => (Array.isArray(row) ? row.map(cellText) : [cellText(row)])),
    };
  }
  if (!isRecord(first)) return undefined;
  const records = list.slice(0, recordsForColumns).filter(isRecord);
  const headers = [...new Set(records.flatMap(Object.keys))];
  if (headers.length === 0) return undefined;
  return {
    headers,
    rows: list.map((row) => headers.map((name) => cellText(isRecord(row) ? row[name] : undefined))),
  };
}

const textOrNumber = /"[^"\\]*(?:\\.[^"\\]*)*"|-?\d[\d.eE+-]*/g;
const longNumber = /^-?\d{16,}$/;

/** So long a number would lose its last digits. */
const withLongNumbersAsTexts = (json: string) =>
  json.replace(textOrNumber, (part) => (longNumber.test(part) ? `"${part}"` : part));

function rowsOf(text: string): unknown[] | undefined {
  let value: unknown;
  try {
    value = JSON.parse(withLongNumbersAsTexts(text));
  } catch {
    return undefined;
  }
  const list = isRecord(value) ? rowMembers.map((name) => value[name]).find(Boolean) : value;
  return Array.isArray(list) ? (list as unknown[]) : undefined;
}
