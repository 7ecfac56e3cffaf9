import { isRecord } from "@zundra/protocol/values";

/** The first row and the others. Rows may be shorter or longer than the first. */
export interface TableData {
  headers: string[];
  rows: string[][];
}

const quotedPart = /"((?:[^"]|"")*)(?:"|$)/y;

/** Reads comma- or tab-separated text. A quote that nobody closes runs to the end. */
export function parseDelimitedTable(given: string, delimiter?: string): TableData {
  const text = given.trim();
  const [firstLine = ""] = text.split(/\r?\n|\r/, 1);
  const separator = delimiter ?? (/^[^,]*\t[^,]*$/.test(firstLine) ? "\t" : ",");

  const rows: string[][] = [];
  let [row, field]: [string[], string] = [[], ""];
  const endRow = () => {
    row.push(field.trim());
    if (row.some(Boolean)) rows.push(row);
    [row, field] = [[], ""];
  };
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index);
    if (character === '"') {
      quotedPart.lastIndex = index;
      const [whole = "", content = ""] = quotedPart.exec(text) ?? [];
      field += content.replaceAll('""', '"');
      index += whole.length - 1;
    } else if (character === separator) {
      row.push(field.trim());
      field = "";
    } else if (character === "\n" || character === "\r") {
      endRow();
    } else {
      field += character;
    }
  }
  endRow();
  const [headers = [], ...others] = rows;
  return { headers, rows: others };
}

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

function rowsOf(text: string): unknown[] | undefined {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  const list = isRecord(value) ? rowMembers.map((name) => value[name]).find(Boolean) : value;
  return Array.isArray(list) ? (list as unknown[]) : undefined;
}
