import type { OfficeArchive } from "./archive.ts";
import { type OfficeSheet, sameWidth } from "./office-preview.ts";
import { attributeOf, decodeXmlText, elementsOf } from "./xml-text.ts";

const mostRows = 1_000;
const mostColumns = 64;

/** The words of a piece of a document, without its marks. */
const plain = (xml: string) =>
  decodeXmlText(
    xml
      .replace(/<text:(?:tab|s)\b[^<>]*>/g, " ")
      .replace(/<text:line-break\b[^<>]*>/g, "\n")
      .replace(/<[^<>]*>/g, ""),
  );

export function readOpenSpreadsheet(archive: OfficeArchive): OfficeSheet[] {
  return [...elementsOf(archive.get("content.xml") ?? "", "table")].map((table, index) => {
    const rows: string[][] = [];
    for (const { content } of elementsOf(table.content, "table-row")) {
      const row = readRow(content);
      if (row.some(Boolean)) rows.push(row);
      if (rows.length === mostRows) break;
    }
    const [headers = [], ...rest] = sameWidth(rows);
    const name = attributeOf(table.attributes, "table:name") ?? `Sheet ${index + 1}`;
    return { name, headers, rows: rest };
  });
}

function readRow(xml: string): string[] {
  const row: string[] = [];
  for (const { attributes, content } of elementsOf(xml, "table-cell", "covered-table-cell")) {
    const formula = attributeOf(attributes, "table:formula")?.replace(/^of:=/, "");
    const words = [...elementsOf(content, "p")].map((line) => plain(line.content)).join(" ");
    const text = formula ? `${words} (=${formula})` : words;
    // The empty end of a row is written as one cell, many thousand times.
    const times = Number(attributeOf(attributes, "table:number-columns-repeated") ?? 1);
    for (let time = 0; time < times && row.length < mostColumns; time += 1) row.push(text);
  }
  return row;
}

/** Headings and paragraphs in light Markdown. */
export function readOpenText(archive: OfficeArchive): string {
  const parts = [...elementsOf(archive.get("content.xml") ?? "", "h", "p")].map(
    ({ name, attributes, content }) => {
      const level = Math.min(6, Number(attributeOf(attributes, "text:outline-level") ?? 1));
      return name === "h" ? `${"#".repeat(level)} ${plain(content)}` : plain(content);
    },
  );
  return parts.filter((text) => text.trim()).join("\n\n");
}
