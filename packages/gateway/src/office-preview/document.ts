import type { OfficeArchive } from "./archive.ts";
import { type DocumentPreview, sameWidth } from "./office-preview.ts";
import { attributeOf, elementsOf, firstElement, hasElement, xmlElementText } from "./xml-text.ts";

export function readDocument(archive: OfficeArchive): DocumentPreview {
  const document = archive.get("word/document.xml") ?? "";
  const blocks = [...elementsOf(document, "p", "tbl")].map(({ name, content }) =>
    name === "tbl" ? readTable(content) : readParagraph(content),
  );
  return { content: blocks.filter(Boolean).join("\n\n") };
}

const headings: readonly (readonly [prefix: string, styles: RegExp])[] = [
  ["# ", /^(?:heading1|title|1)$/i],
  ["## ", /^(?:heading2|subtitle|2)$/i],
  ["### ", /^(?:heading3|3)$/i],
  ["#### ", /^(?:heading4|4)$/i],
];

function readParagraph(paragraph: string): string {
  const style = attributeOf(firstElement(paragraph, "pstyle")?.attributes ?? "", "w:val") ?? "";
  const text = (readRuns(paragraph) || xmlElementText(paragraph, "t")).trim();
  if (!text) return "";
  const heading = headings.find(([, styles]) => styles.test(style));
  if (heading) return heading[0] + text;
  const isListed = /list/i.test(style) || hasElement(paragraph, "numpr");
  return (isListed ? "- " : "") + text;
}

function readRuns(xml: string): string {
  return [...elementsOf(xml, "r", "hyperlink")]
    .map(({ name, content }) => (name === "hyperlink" ? readRuns(content) : readRun(content)))
    .join("");
}

function readRun(run: string): string {
  const tab = hasElement(run, "tab") ? "\t" : "";
  const lineEnd = hasElement(run, "br") ? "\n" : "";
  const text = xmlElementText(run, "t") + tab + lineEnd;
  if (!text.trim()) return text;
  const stars = (isOn(run, "b") ? "**" : "") + (isOn(run, "i") ? "*" : "");
  return stars + text + stars;
}

function isOn(run: string, name: string): boolean {
  const element = firstElement(run, name);
  return (
    element !== undefined && !/^(?:0|false)$/i.test(attributeOf(element.attributes, "w:val") ?? "")
  );
}

function readTable(table: string): string {
  const rows = [...elementsOf(table, "tr")]
    .map(({ content }) => [...elementsOf(content, "tc")].map((cell) => readCell(cell.content)))
    .filter((row) => row.length > 0);
  const [first, ...rest] = sameWidth(rows);
  if (!first) return "";
  return [line(first), line(first.map(() => "---")), ...rest.map(line)].join("\n");
}

const line = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;

function readCell(cell: string): string {
  const texts = [...elementsOf(cell, "p")].map(({ content }) =>
    xmlElementText(content, "t").trim(),
  );
  return texts.filter(Boolean).join(" ").replaceAll("|", "\\|");
}
