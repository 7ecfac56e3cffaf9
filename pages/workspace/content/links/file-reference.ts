import { classifyHref } from "../../facts/links/link-safety.ts";

/** A file that a link leads to, and the lines of it that are meant. */
export interface FileReference {
  path: string;
  lines?: { start: number; end?: number };
}

const range = /(?:#L(\d+)(?:-L?(\d+))?(?:C\d+)?|:(\d+)(?::\d+)?)$/i;

/** The file that an address names; nothing for addresses of the web and for what may not be opened. */
export function parseFileReference(href: string): FileReference | undefined {
  const found = range.exec(href.trim());
  const target = classifyHref(found ? href.trim().slice(0, found.index) : href);
  if (target.kind !== "file") return undefined;
  const start = Number(found?.[1] ?? found?.[3]);
  if (!(start > 0)) return { path: target.value };
  const end = Number(found?.[2]);
  return { path: target.value, lines: { start, ...(end > start && { end }) } };
}

/** "/home/ada/a.ts · L10–20" */
export const fileReferenceLabel = ({ path, lines }: FileReference): string =>
  lines ? `${path} · L${lines.start}${lines.end ? `–${lines.end}` : ""}` : path;
