import type { OfficeArchive } from "./archive.ts";
import { type DrawnParts, drawnParts } from "./drawn-parts.ts";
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

const main = "word/document.xml";

/** The document, with its notes below it. */
export function readDocument(archive: OfficeArchive): DocumentPreview {
  const styles = styleNames(archive);
  const numbers = new Map<string, number>();
  const xml = (archive.get(main) ?? "").replace(
    noteReference,
    (_all, kind: string, attributes: string) => {
      const key = `${kind.toLowerCase()} ${attributeOf(attributes, "w:id")}`;
      const number = numbers.get(key) ?? numbers.size + 1;
      numbers.set(key, number);
      return `<w:t>${raised(number)}</w:t>`;
    },
  );
  const texts = new Map<string, string>();
  for (const [, path, name] of notes) {
    for (const { attributes, content } of elementsOf(archive.get(path) ?? "", name)) {
      texts.set(`${name} ${attributeOf(attributes, "w:id")}`, oneLine(textOf(content, styles)));
    }
  }
  const below = Array.from(numbers, ([key, number]) => `${number}. ${texts.get(key) ?? ""}`);
  const text = textOf(xml, styles, drawnParts(archive, main));
  return { content: below.length > 0 ? `${text}\n\n***\n\n${below.join("\n\n")}` : text };
}

const noteReference = /<w:(footnote|endnote)Reference\b([^<>]*)>/gi;

const raised = (number: number) =>
  String(number).replace(/\d/g, (digit) => "⁰¹²³⁴⁵⁶⁷⁸⁹".charAt(Number(digit)));

const notes = [
  ["Footnotes", "word/footnotes.xml", "footnote"],
  ["Endnotes", "word/endnotes.xml", "endnote"],
  ["Comments", "word/comments.xml", "comment"],
] as const;

/** The document with what is noted to it, under headings. */
export function documentWithNotes(archive: OfficeArchive): string {
  const styles = styleNames(archive);
  const lists = notes.map(([title, path, name]) => {
    const all = [...elementsOf(archive.get(path) ?? "", name)].map(({ content }) =>
      textOf(content, styles),
    );
    const told = all.filter(Boolean).map((text) => `- ${text}`);
    return told.length > 0 ? `## ${title}\n\n${told.join("\n")}` : "";
  });
  const text = textOf(archive.get(main) ?? "", styles, drawnParts(archive, main));
  return [text, ...lists].filter(Boolean).join("\n\n");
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

const nothingDrawn = (_xml: string): DrawnParts => ({ tables: [], words: [] });

function textOf(xml: string, styles: StyleNames, drawnIn = nothingDrawn): string {
  // What old programs show in place of a text box says the same again.
  const blocks = [...elementsOf(withoutInner(xml, ["txbxcontent"], ["fallback"]), "p", "tbl")];
  return blocks
    .flatMap(({ name, content }) => {
      if (name === "tbl") return [readTable(content)];
      const { tables, words } = drawnIn(content);
      const drawn = [words.map((word) => `- ${withPlainStars(word)}`).join("\n")];
      return [readParagraph(content, styles), ...drawn, ...tables.map(tableOf)];
    })
    .filter(Boolean)
    .join("\n\n");
}

/** Stars that the author wrote mark nothing. */
const withPlainStars = (text: string) => text.replace(/\*(?=\S)|(?<=\S)\*/g, "\\*");

const headings: readonly (readonly [prefix: string, styles: RegExp])[] = [
  ["# ", /^(?:heading1|title|1)$/i],
  ["## ", /^(?:heading2|subtitle|2)$/i],
  ["### ", /^(?:heading3|3)$/i],
  ["#### ", /^(?:heading4|4)$/i],
];

function readParagraph(paragraph: string, styles: StyleNames): string {
  const id = attributeOf(firstElement(paragraph, "pstyle")?.attributes ?? "", "w:val") ?? "";
  const style = styles.get(id) || id;
  const runs = emphasised([...runsOf(paragraph)]) || withPlainStars(flowingText(paragraph));
  const text = runs.trim().replace(/^#{1,6}(?=\s)/gm, "\\$&");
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
      yield { text: withPlainStars(flowingText(content)), stars };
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

const tableOf = (rows: readonly string[][]) =>
  pipeTable(rows.map((row) => row.map(withPlainStars)));

function readTable(table: string): string {
  const rows = [...elementsOf(table, "tr")]
    .map(({ content }) => [...elementsOf(content, "tc")].map((cell) => readCell(cell.content)))
    .filter((row) => row.length > 0);
  return tableOf(rows);
}

function readCell(cell: string): string {
  const texts = [...elementsOf(cell, "p")].map(({ content }) => oneLine(flowingText(content)));
  return texts.filter(Boolean).join(" ");
}
