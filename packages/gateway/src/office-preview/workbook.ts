import type { OfficeArchive } from "./archive.ts";
import { formatCellNumber } from "./cell-number.ts";
import { type OfficeSheet, sameWidth, type WorkbookPreview } from "./office-preview.ts";
import { attributeOf, elementsOf, firstElement, xmlElementText } from "./xml-text.ts";

const mostSheets = 16;
const mostRows = 1000;
const mostColumns = 64;
const mostTextRows = 500;

interface Workbook {
  strings: readonly string[];
  /** Number formats by the style of a cell. */
  styles: readonly number[];
  formats: ReadonlyMap<number, string>;
  /** Tells beside a value how it is computed. */
  withFormulas: boolean;
}

export function readWorkbook(archive: OfficeArchive, withFormulas = false): WorkbookPreview {
  const styles = archive.get("xl/styles.xml") ?? "";
  const workbook: Workbook = {
    withFormulas,
    strings: readStrings(archive.get("xl/sharedStrings.xml") ?? ""),
    styles: [...elementsOf(firstElement(styles, "cellxfs")?.content ?? "", "xf")].map(
      ({ attributes }) => Number(attributeOf(attributes, "numfmtid") ?? 0),
    ),
    formats: new Map(
      [...elementsOf(styles, "numfmt")].map(({ attributes }) => [
        Number(attributeOf(attributes, "numfmtid")),
        attributeOf(attributes, "formatcode") ?? "",
      ]),
    ),
  };
  const sheets = listSheets(archive)
    .slice(0, mostSheets)
    .map(({ name, path }) => readSheet(name, archive.get(path) ?? "", workbook));
  return { sheets, content: sheets[0] ? commaSeparated(sheets[0]) : "" };
}

/** How a Japanese word is read stands beside it, and isn't part of the text. */
function readStrings(xml: string): string[] {
  return [...elementsOf(xml, "si")].map(({ content }) =>
    [...elementsOf(content, "t", "rph")]
      .filter(({ name }) => name === "t")
      .map((element) => xmlElementText(`<t>${element.content}</t>`, "t"))
      .join(""),
  );
}

function listSheets(archive: OfficeArchive): { name: string; path: string }[] {
  const targets = new Map(
    [...elementsOf(archive.get("xl/_rels/workbook.xml.rels") ?? "", "relationship")].map(
      ({ attributes }) => {
        const target = (attributeOf(attributes, "target") ?? "").replace(/^\/+/, "");
        const path = target.startsWith("xl/") ? target : `xl/${target}`;
        return [attributeOf(attributes, "id"), path];
      },
    ),
  );
  const listed = [...elementsOf(archive.get("xl/workbook.xml") ?? "", "sheet")]
    .map(({ attributes }, index) => {
      const id = attributeOf(attributes, "r:id") ?? attributeOf(attributes, "id");
      const path = targets.get(id) ?? `xl/worksheets/sheet${index + 1}.xml`;
      return { name: attributeOf(attributes, "name") || `Sheet ${index + 1}`, path };
    })
    .filter(({ path }) => archive.has(path));
  if (listed.length > 0) return listed;
  return [...archive.keys()]
    .filter((path) => /^xl\/worksheets\/sheet\d+\.xml$/i.test(path))
    .toSorted((a, b) => numberOf(a) - numberOf(b))
    .map((path, index) => ({ name: `Sheet ${index + 1}`, path }));
}

const numberOf = (path: string) => Number(/(\d+)\.xml$/i.exec(path)?.[1]);

function readSheet(name: string, xml: string, workbook: Workbook): OfficeSheet {
  const rows: string[][] = [];
  for (const { content } of elementsOf(xml, "row")) {
    const row = readRow(content, workbook);
    if (row.some(Boolean)) rows.push(row);
    if (rows.length === mostRows) break;
  }
  const [first, ...rest] = sameWidth(rows);
  if (!first) return { name, headers: ["Column 1"], rows: [] };
  const headers = first.map((text, column) => text || `Column ${column + 1}`);
  return { name, headers, rows: rest };
}

function readRow(xml: string, workbook: Workbook): string[] {
  const row: string[] = [];
  let next = 0;
  for (const { attributes, content } of elementsOf(xml, "c")) {
    const reference = attributeOf(attributes, "r");
    const column = reference ? columnIndexOf(reference) : next;
    next = column + 1;
    if (column >= mostColumns) continue;
    while (row.length < column) row.push("");
    const value = readCell(attributes, content, workbook).trim();
    const formula = workbook.withFormulas ? xmlElementText(content, "f") : "";
    row[column] = formula ? `${value} (=${formula})`.trim() : value;
  }
  return row;
}

function readCell(attributes: string, content: string, workbook: Workbook): string {
  const value = xmlElementText(content, "v").trim();
  const type = attributeOf(attributes, "t") ?? "";
  if (type === "s") return (value && workbook.strings[Number(value)]) ?? value;
  if (type === "inlineStr") return xmlElementText(content, "t");
  if (type === "b") return /^(?:1|true)$/i.test(value) ? "TRUE" : "FALSE";
  const text = value || xmlElementText(content, "t").trim();
  if (type === "str" || type === "e") return text;
  const formatId = workbook.styles[Number(attributeOf(attributes, "s") ?? -1)] ?? 0;
  const format = workbook.formats.get(formatId);
  return formatId > 0 || format ? formatCellNumber(text, formatId, format) : text;
}

/** The column of a reference such as "AB7", counted from 0. */
export function columnIndexOf(reference: string): number {
  let column = 0;
  for (const letter of reference
    .toUpperCase()
    .replace(/[^A-Z]/g, "")
    .slice(0, 4)
    .split("")) {
    column = column * 26 + letter.charCodeAt(0) - 64;
  }
  return Math.max(0, column - 1);
}

function commaSeparated({ headers, rows }: OfficeSheet): string {
  return [headers, ...rows.slice(0, mostTextRows)]
    .map((row) => row.map(quoted).join(","))
    .join("\n");
}

const quoted = (text: string) => (/[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
