import type { OfficeArchive } from "./archive.ts";
import { exactCellNumber, formatCellNumber, shortNumber } from "./cell-number.ts";
import { relatedParts } from "./related-parts.ts";
import { columnIndexOf, mostColumns, type Sheet, type SheetRow } from "./sheet.ts";
import { attributeOf, elementsOf, firstElement, xmlElementText } from "./xml-text.ts";

interface Workbook {
  strings: readonly string[];
  /** Number formats by the style of a cell. */
  styles: readonly number[];
  formats: ReadonlyMap<number, string>;
  /** Days are counted from 1904, as old Macs did. */
  isFrom1904: boolean;
  isExact: boolean;
}

/**
 * The sheets of a workbook with their cells as the spreadsheet shows them, or exactly: nothing rounded, and with the
 * formulas.
 */
export function workbookSheets(archive: OfficeArchive, isExact: boolean): Sheet[] {
  const styles = archive.get("xl/styles.xml") ?? "";
  const properties = firstElement(archive.get("xl/workbook.xml") ?? "", "workbookpr");
  const workbook: Workbook = {
    isExact,
    isFrom1904: /^(?:1|true)$/.test(attributeOf(properties?.attributes ?? "", "date1904") ?? ""),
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
  return listSheets(archive).map(({ name, path }) => ({
    name,
    rows: () => rowsOf(archive.get(path) ?? "", workbook),
  }));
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

export function listSheets(archive: OfficeArchive): { name: string; path: string }[] {
  const parts = relatedParts(archive, "xl/workbook.xml");
  const listed = [...elementsOf(archive.get("xl/workbook.xml") ?? "", "sheet")]
    .map(({ attributes }, index) => {
      const id = attributeOf(attributes, "r:id") ?? attributeOf(attributes, "id");
      const path = parts.get(id ?? "") ?? `xl/worksheets/sheet${index + 1}.xml`;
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

function* rowsOf(xml: string, workbook: Workbook): Generator<SheetRow> {
  const shared = new Map<string, string>();
  let number = 0;
  for (const { attributes, content } of elementsOf(xml, "row")) {
    number = Number(attributeOf(attributes, "r") ?? number + 1);
    const row = number;
    yield { number, cells: () => readRow(content, row, workbook, shared) };
  }
}

function readRow(
  xml: string,
  row: number,
  workbook: Workbook,
  shared: Map<string, string>,
): string[] {
  const cells: string[] = [];
  let next = 0;
  for (const { attributes, content } of elementsOf(xml, "c")) {
    const reference = attributeOf(attributes, "r");
    const column = reference ? columnIndexOf(reference) : next;
    next = column + 1;
    if (column >= mostColumns) continue;
    const value = readCell(attributes, content, workbook).trim();
    const formula = workbook.isExact && formulaOf(content, reference ?? `row ${row}`, shared);
    cells[column] = formula ? `${value} (${formula})`.trim() : value;
  }
  return cells;
}

/** Of cells that were filled alike only the first has the formula. */
function formulaOf(cell: string, place: string, shared: Map<string, string>): string {
  const element = firstElement(cell, "f");
  if (!element) return "";
  const text = xmlElementText(cell, "f");
  const group = attributeOf(element.attributes, "si");
  if (!text) return group ? `as in ${shared.get(group) ?? "a row before"}` : "";
  if (group) shared.set(group, place);
  return `=${text}`;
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
  const write = workbook.isExact ? exactCellNumber : formatCellNumber;
  return formatId > 0 || format
    ? write(text, formatId, format, workbook.isFrom1904)
    : shortNumber(text);
}
