import type { OfficeArchive } from "./archive.ts";
import { pipeTable } from "./pipe-table.ts";
import { mostColumns, type Sheet, type SheetRow } from "./sheet.ts";
import { attributeOf, decodeXmlText, elementsOf, oneLine, withoutInner } from "./xml-text.ts";

/** The words of a piece of a document, without its marks. */
const plain = (xml: string) =>
  decodeXmlText(
    xml
      .replace(/<text:(?:tab|s)\b[^<>]*>/g, " ")
      .replace(/<text:line-break\b[^<>]*>/g, "\n")
      .replace(/<[^<>]*>/g, ""),
  );

/** The sheets of a spreadsheet, exactly: nothing rounded, and with the formulas. */
export function openSheets(archive: OfficeArchive): Sheet[] {
  return [...elementsOf(archive.get("content.xml") ?? "", "table")].map((table, index) => ({
    name: attributeOf(table.attributes, "table:name") ?? `Sheet ${index + 1}`,
    rows: () => rowsOf(table.content),
  }));
}

/** What is alike is written once, with how often it comes: the empty end of a sheet, many thousand times. */
function* rowsOf(table: string): Generator<SheetRow> {
  let number = 1;
  for (const { attributes, content } of elementsOf(table, "table-row")) {
    const times = Number(attributeOf(attributes, "table:number-rows-repeated") ?? 1);
    const cells = readRow(content);
    const copies = cells.length > 0 ? times : 0;
    for (let copy = 0; copy < copies; copy += 1)
      yield { number: number + copy, cells: () => cells };
    number += times;
  }
}

function readRow(xml: string): string[] {
  const cells: string[] = [];
  let column = 0;
  for (const { attributes, content } of elementsOf(xml, "table-cell", "covered-table-cell")) {
    const value = readCell(attributes, content);
    const formula = attributeOf(attributes, "table:formula")?.replace(/^of:=/, "");
    const text = formula ? `${value} (=${formula})` : value;
    const times = Number(attributeOf(attributes, "table:number-columns-repeated") ?? 1);
    const end = Math.min(column + times, mostColumns);
    if (text) for (let index = column; index < end; index += 1) cells[index] = text;
    column = end;
  }
  return cells;
}

/** Beside what a cell shows stands what it holds. */
function readCell(attributes: string, content: string): string {
  const exact = ["office:date-value", "office:value"]
    .map((name) => attributeOf(attributes, name))
    .find(Boolean);
  if (exact)
    return [exact.replace("T", " "), attributeOf(attributes, "office:currency")]
      .filter(Boolean)
      .join(" ");
  const lines = [...elementsOf(content, "annotation", "p")].filter(({ name }) => name === "p");
  return lines.map((line) => plain(line.content)).join("\n");
}

/** Headings, paragraphs and tables in light Markdown. */
export function readOpenText(archive: OfficeArchive): string {
  const xml = withoutInner(
    archive.get("content.xml") ?? "",
    ["text-box", "note-body"],
    ["annotation", "tracked-changes"],
  );
  const parts = [...elementsOf(xml, "h", "p", "table")].map(({ name, attributes, content }) => {
    if (name === "table") return readTable(content);
    const level = Math.min(6, Number(attributeOf(attributes, "text:outline-level") ?? 1));
    return name === "h" ? `${"#".repeat(level)} ${plain(content)}` : plain(content);
  });
  return parts.filter((text) => text.trim()).join("\n\n");
}

const readTable = (table: string) =>
  pipeTable([...rowsOf(table)].map(({ cells }) => cells().map(oneLine)));
