import type { OfficeArchive } from "./archive.ts";
import { drawnParts, paragraphsOf } from "./drawn-parts.ts";
import {
  type OfficeSlide,
  type OfficeTable,
  type PresentationPreview,
  sameWidth,
} from "./office-preview.ts";
import { pipeTable } from "./pipe-table.ts";
import { relatedParts } from "./related-parts.ts";
import { attributeOf, elementsOf, firstElement } from "./xml-text.ts";

const mostSlides = 60;

export function readPresentation(archive: OfficeArchive): PresentationPreview {
  const slides = readSlides(archive, mostSlides);
  return { slides, content: slides.map(outline).join("\n\n") };
}

/** All that stands on the slides, as Markdown. */
export function presentationText(archive: OfficeArchive): string {
  const blocks = readSlides(archive, Infinity).flatMap((slide) => [
    outline({ ...slide, bullets: [slide.subtitle ?? "", ...slide.bullets].filter(Boolean) }),
    ...(slide.tables ?? []).map(({ headers, rows }) => pipeTable([headers, ...rows])),
  ]);
  return blocks.join("\n\n");
}

function readSlides(archive: OfficeArchive, most: number): OfficeSlide[] {
  return slidePaths(archive)
    .slice(0, most)
    .map((path, at) => readSlide(at + 1, path, archive));
}

const numberOf = (path: string) => Number(/^ppt\/slides\/slide(\d+)\.xml$/i.exec(path)?.[1]);

/** In the order of the deck. Moved slides keep their file names, so these tell it only where nothing else does. */
function slidePaths(archive: OfficeArchive): string[] {
  const deck = "ppt/presentation.xml";
  const parts = relatedParts(archive, deck);
  const listed = [...elementsOf(archive.get(deck) ?? "", "sldid")]
    .map(({ attributes }) => parts.get(attributeOf(attributes, "r:id") ?? "") ?? "")
    .filter((path) => archive.has(path));
  if (listed.length > 0) return listed;
  return [...archive.keys()].filter(numberOf).toSorted((a, b) => numberOf(a) - numberOf(b));
}

/** Notes have numbers of their own; only the slide tells which are its. */
function notesOf(slide: string, archive: OfficeArchive): string {
  const path = [...relatedParts(archive, slide).values()].find((part) =>
    part.includes("/notesSlides/"),
  );
  return archive.get(path ?? "") ?? "";
}

function readSlide(index: number, path: string, archive: OfficeArchive): OfficeSlide {
  const xml = archive.get(path) ?? "";
  let title = "";
  let subtitle = "";
  const bullets: string[] = [];
  for (const { kind, texts } of shapesOf(xml)) {
    for (const text of texts) {
      if (!title && (kind === "title" || kind === "ctrtitle")) title = text;
      else if (!subtitle && kind === "subtitle") subtitle = text;
      else bullets.push(text);
    }
  }
  const drawn = drawnParts(archive, path)(xml);
  bullets.push(...drawn.words);
  const tables = [
    ...Array.from(elementsOf(xml, "tbl"), ({ content }) => rowsOf(content)),
    ...drawn.tables,
  ].flatMap(tableOf);
  const notes = shapesOf(notesOf(path, archive)).flatMap(({ texts }) => texts);
  return {
    index,
    title: title || bullets.shift() || `Slide ${index}`,
    ...(subtitle && { subtitle }),
    bullets,
    ...(tables.length > 0 && { tables }),
    ...(notes.length > 0 && { notes: notes.join("\n") }),
  };
}

/** What programs write on all slides alike. Their numbers are still the old ones after a move. */
const ofAllSlides: ReadonlySet<string> = new Set(["sldnum", "dt", "ftr", "hdr"]);

/** The texts on a slide or its notes. */
function shapesOf(xml: string): { kind: string; texts: string[] }[] {
  return Array.from(elementsOf(xml, "sp"), ({ content }) => ({
    kind: attributeOf(firstElement(content, "ph")?.attributes ?? "", "type")?.toLowerCase() ?? "",
    texts: paragraphsOf(content),
  })).filter(({ kind }) => !ofAllSlides.has(kind));
}

const rowsOf = (table: string): string[][] =>
  [...elementsOf(table, "tr")]
    .map(({ content }) =>
      [...elementsOf(content, "tc")].map((cell) => paragraphsOf(cell.content).join(" ")),
    )
    .filter((row) => row.some(Boolean));

function tableOf(rows: readonly string[][]): OfficeTable[] {
  const [first, ...rest] = sameWidth(rows);
  if (!first) return [];
  return [{ headers: first.map((text, column) => text || `Col ${column + 1}`), rows: rest }];
}

function outline({ index, title, bullets, notes }: OfficeSlide): string {
  const lines = [`## ${index}. ${title}`, ...bullets.map((bullet) => `- ${bullet}`)];
  if (notes) lines.push("", ...notes.split("\n").map((line) => `> ${line}`));
  return lines.join("\n");
}
