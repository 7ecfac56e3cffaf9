import type { OfficeArchive } from "./archive.ts";
import { formatCellNumber } from "./cell-number.ts";
import { relatedParts } from "./related-parts.ts";
import {
  attributeOf,
  decodeXmlText,
  elementsOf,
  firstElement,
  flowingText,
  oneLine,
} from "./xml-text.ts";

/** What is drawn in a part of an office file from data that lies elsewhere. */
export interface DrawnParts {
  /** Charts, as tables with a head. */
  tables: string[][][];
  /** The words of diagrams. */
  words: string[];
}

/** Reads the charts and diagrams that `xml`, a piece of `part`, refers to. */
export function drawnParts(archive: OfficeArchive, part: string): (xml: string) => DrawnParts {
  let parts: Map<string, string> | undefined;
  const partOf = (attributes: string, name: string) => {
    parts ??= new Map(relatedParts(archive, part));
    const id = attributeOf(attributes, name) ?? "";
    const path = parts.get(id) ?? "";
    // A hostile file names a large one a thousand times.
    parts.delete(id);
    return archive.get(path) ?? "";
  };
  return (xml) => {
    const drawn: DrawnParts = { tables: [], words: [] };
    for (const { name, attributes } of elementsOf(xml, "chart", "relids")) {
      if (name === "chart") drawn.tables.push(chartTable(partOf(attributes, "r:id")));
      else drawn.words.push(...paragraphsOf(partOf(attributes, "r:dm")));
    }
    return { ...drawn, tables: drawn.tables.filter(({ length }) => length > 1) };
  };
}

export function paragraphsOf(xml: string): string[] {
  const texts = [...elementsOf(xml, "p")].map(({ content }) => oneLine(flowingText(content)));
  return texts.filter(Boolean);
}

/** Its title stands above the labels, the names of its rows of figures above these. */
function chartTable(xml: string): string[][] {
  // Axes have titles, too.
  const [first] = elementsOf(xml, "title", "plotarea");
  const title = first?.name === "title" ? wordsOf(first.content) : "";
  const series = Array.from(elementsOf(xml, "ser"), ({ content }) => ({
    name: wordsOf(firstElement(content, "tx")?.content ?? ""),
    labels: pointsOf(content, "cat", "xval"),
    figures: pointsOf(content, "val", "yval"),
  }));
  const labels = series.find((one) => one.labels.size > 0)?.labels;
  const places = new Set(series.flatMap(({ figures }) => [...figures.keys()]));
  const rows = [...places]
    .toSorted((a, b) => a - b)
    .map((place) => [
      labels?.get(place) ?? String(place + 1),
      ...series.map(({ figures }) => figures.get(place) ?? ""),
    ]);
  return [[title, ...series.map(({ name }) => name)], ...rows];
}

/** Written for the chart, or kept of a cell. */
const wordsOf = (xml: string) =>
  paragraphsOf(xml).join(" ") || [...pointsIn(xml).values()].join(" ");

const pointsOf = (series: string, ...names: string[]) => {
  const [source] = elementsOf(series, ...names);
  return pointsIn(source?.content ?? "");
};

/** What was kept of the cells behind a chart, by place. */
function pointsIn(xml: string): ReadonlyMap<number, string> {
  const points = new Map<number, string>();
  const code = valueOf(xml, "formatcode");
  for (const { attributes, content } of elementsOf(xml, "pt")) {
    const place = Number(attributeOf(attributes, "idx"));
    // Labels in several steps begin with the finest.
    if (points.has(place)) continue;
    points.set(place, formatCellNumber(valueOf(content, "v"), 0, code));
  }
  return points;
}

const valueOf = (xml: string, name: string) =>
  oneLine(decodeXmlText(firstElement(xml, name)?.content ?? ""));
