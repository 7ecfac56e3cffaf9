import { officeMembers, readBeginning, readMember, type Unpacker } from "./archive.ts";
import { type OfficeSheet, sameWidth, type WorkbookPreview } from "./office-preview.ts";
import type { Sheet } from "./sheet.ts";
import { listSheets, workbookSheets } from "./workbook.ts";

const mostSheets = 16;
const mostRows = 1000;
const mostColumns = 64;
const mostTextRows = 500;

/** Bytes that are unpacked of one sheet, and of all sheets with their words. */
const mostOfSheet = 16 * 1024 * 1024;
const mostOfWorkbook = 64 * 1024 * 1024;

const stringsPath = "xl/sharedStrings.xml";

/** As much of a workbook as people look at: rows without anything are left out, and the rest stays packed. */
export async function readWorkbook(
  bytes: Uint8Array,
  unpacker: Unpacker,
): Promise<WorkbookPreview> {
  const members = officeMembers(bytes);
  const archive = new Map<string, string>();
  for (const member of members.values()) {
    const isLarge = /^xl\/(?:worksheets|sharedStrings)/i.test(member.name);
    const isSmall = !isLarge && member.size <= mostOfSheet;
    archive.set(member.name, isSmall ? await readMember(bytes, member, unpacker.inflate) : "");
  }
  let room = mostOfWorkbook;
  const cut = new Set<string>();
  const begin = async (path: string, most: number, isEnough: (piece: string) => boolean) => {
    const member = members.get(path);
    if (!member) return;
    const { text, isWhole } = await readBeginning(
      bytes,
      member,
      unpacker,
      Math.min(most, room),
      isEnough,
    );
    room = Math.max(0, room - text.length);
    archive.set(path, text);
    if (!isWhole) cut.add(path);
  };

  const listed = listSheets(archive).slice(0, mostSheets);
  for (const { path } of listed) await begin(path, mostOfSheet, countEnds("row", mostRows + 1));
  const strings =
    1 + Math.max(-1, ...listed.map(({ path }) => lastString(archive.get(path) ?? "")));
  if (strings > 0) await begin(stringsPath, mostOfWorkbook, countEnds("si", strings));

  const sheets = workbookSheets(archive, false)
    .slice(0, mostSheets)
    .map((sheet, index) => readSheet(sheet, cut.has(listed[index]?.path ?? "")));
  return { sheets, content: sheets[0] ? commaSeparated(sheets[0]) : "" };
}

/** Whether so many elements have ended in the pieces of a text. */
function countEnds(name: string, wanted: number): (piece: string) => boolean {
  const end = new RegExp(`</(?:\\w+:)?${name}>|<(?:\\w+:)?${name}/>`, "g");
  let count = 0;
  let rest = "";
  return (piece) => {
    const text = rest + piece;
    let last = 0;
    for (const found of text.matchAll(end)) {
      count += 1;
      last = found.index + found[0].length;
    }
    // An end may begin in one piece and go on in the next.
    rest = text.slice(Math.max(last, text.length - longestEnd));
    return count >= wanted;
  };
}

const longestEnd = 40;

/** The last of the workbook's words that a sheet needs. */
function lastString(sheet: string): number {
  let last = -1;
  for (const [, index] of sheet.matchAll(/\bt="s"[^<>]*><(?:\w+:)?v>(\d{1,9})</g)) {
    last = Math.max(last, Number(index));
  }
  return last;
}

function readSheet({ name, rows: all }: Sheet, isCut: boolean): OfficeSheet {
  const rows: string[][] = [];
  let truncated = isCut;
  for (const { cells } of all()) {
    const row = cells();
    if (!row.some(Boolean)) continue;
    truncated ||= rows.length === mostRows || row.length > mostColumns;
    if (rows.length === mostRows) break;
    rows.push(row.slice(0, mostColumns));
  }
  const [first, ...rest] = sameWidth(rows);
  const cut = truncated && { truncated };
  if (!first) return { name, headers: ["Column 1"], rows: [], ...cut };
  const headers = first.map((text, column) => text || `Column ${column + 1}`);
  return { name, headers, rows: rest, ...cut };
}

function commaSeparated({ headers, rows }: OfficeSheet): string {
  return [headers, ...rows.slice(0, mostTextRows)]
    .map((row) => row.map(quoted).join(","))
    .join("\n");
}

const quoted = (text: string) => (/[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
