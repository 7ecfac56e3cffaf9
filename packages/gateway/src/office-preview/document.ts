import type { OfficeArchive } from "./archive.ts";
import type { DocumentPreview } from "./office-preview.ts";
import { pipeTable } from "./pipe-table.ts";
import {
  attributeOf,
  elementsOf,
  firstElement,
  flowingText,
  hasElement,
  oneLine,
  withoutInner,
} from "./xml-text.ts";

export const readDocument = (archive: OfficeArchive): DocumentPreview => ({
  content: textOf(archive.get("word/document.xml") ?? "", styleNames(archive)),
});

const notes = [
  ["Footnotes", "word/footnotes.xml", "footnote"],
  ["Endnotes", "word/endnotes.xml", "endnote"],
  ["Comments", "word/comments.xml", "comment"],
] as const;

/** The document with what is noted to it. */
export function documentWithNotes(archive: OfficeArchive): string {
  const styles = styleNames(archive);
  const lists = notes.map(([title, path, name]) => {
    const all = [...elementsOf(archive.get(path) ?? "", name)].map(({ content }) =>
      textOf(content, styles),
    );
    const told = all.filter(Boolean).map((text) => `- ${text}`);
    return told.length > 0 ? `## ${title}\n\n${told.join("\n")}` : "";
  });
  return [readDocument(archive).content, ...lists].filter(Boolean).join("\n\n");
}

type StyleNames = ReadonlyMap<string, string>;

/** A document refers to its styles in the language of whoever wrote it; their names are the same everywhere. */
const styleNames = (archive: OfficeArchive): StyleNames =>
  new Map(
    Array.from(elementsOf(archive.get("word/styles.xml") ?? "", "style"), (style) => {
      const name =
        attributeOf(firstElement(style.content, "name")?.attributes ?? "", "w:val") ?? "";
      return [attributeOf(style.attributes, "w:styleid") ?? "", name.replaceAll(" ", "")];
    }),
  );

function textOf(xml: string, styles: StyleNames): string {
  // What old programs show in place of a text box says the same again.
  const blocks = [...elementsOf(withoutInner(xml, ["txbxcontent"], ["fallback"]), "p", "tbl")];
  return blocks
    .map(({ name, content }) =>
      name === "tbl" ? readTable(content) : readParagraph(content, styles),
    )
    .filter(Boolean)
    .join("\n\n");
}

const headings: readonly (readonly [prefix: string, styles: RegExp])[] = [
  ["# ", /^(?:heading1|title|1)$/i],
  ["## ", /^(?:heading2|subtitle|2)$/i],
  ["### ", /^(?:heading3|3)$/i],
  ["#### ", /^(?:heading4|4)$/i],
];

function readParagraph(paragraph: string, styles: StyleNames): string {
  const id = attributeOf(firstElement(paragraph, "pstyle")?.attributes ?? "", "w:val") ?? "";
  const style = styles.get(id) || id;
  const text = (emphasised([...runsOf(paragraph)]) || flowingText(paragraph)).trim();
  if (!text) return "";
  const heading = headings.find(([, styles]) => styles.test(style));
  if (heading) return heading[0] + text;
  const isListed = /list/i.test(style) || hasElement(paragraph, "numpr");
  return (isListed ? "- " : "") + text;
}

interface Run {
  text: string;
  stars: string;
}

function* runsOf(xml: string): Generator<Run> {
  for (const { name, content } of elementsOf(xml, "r", "hyperlink")) {
    if (name === "hyperlink") yield* runsOf(content);
    else {
      const stars = (isOn(content, "b") ? "**" : "") + (isOn(content, "i") ? "*" : "");
      yield { text: flowingText(content), stars };
    }
  }
}

/** Word splits what is written in one go into many runs, and only whole words can be marked. */
function emphasised(runs: readonly Run[]): string {
  const joined: Run[] = [];
  for (const run of runs) {
    const last = joined.at(-1);
    if (last && (last.stars === run.stars || !run.text.trim())) last.text += run.text;
    else joined.push({ ...run });
  }
  return joined
    .map(({ text, stars }) => text.replace(/\S(?:[^]*\S)?/, (words) => stars + words + stars))
    .join("");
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
  return pipeTable(rows);
}

function readCell(cell: string): string {
  const texts = [...elementsOf(cell, "p")].map(({ content }) => oneLine(flowingText(content)));
  return texts.filter(Boolean).join(" ");
}
