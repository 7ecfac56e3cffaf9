import { readDiffLines } from "@zundra/protocol/diff-lines";
import { decodeEntities } from "@zundra/protocol/html-entities";

/** What programs write where nobody chose a title. */
const genericTitles = new Set([
  "document",
  "untitled",
  "index",
  "index.html",
  "html",
  "page",
  "webpage",
  "web page",
  "app",
  "vite app",
  "react app",
  "preview",
]);

const maxTitleLength = 80;

/** The title of a page, unless it says nothing that `fileName` doesn't. */
export function htmlDocumentTitle(html: string, fileName = ""): string | undefined {
  const start = /<title(?:\s[^<>]*)?>/i.exec(html);
  if (!start) return undefined;
  const rest = html.slice(start.index + start[0].length);
  const end = rest.search(/<\/title/i);
  const title = decodeEntities(rest.slice(0, Math.max(end, 0)))
    .replace(/\s+/g, " ")
    .trim();
  const lower = title.toLowerCase();
  const isTelling = title !== "" && !genericTitles.has(lower) && lower !== fileName.toLowerCase();
  return isTelling && title.length <= maxTitleLength ? title : undefined;
}

/** The same for a page that an agent has written, as far as its diff shows it. */
export function htmlTitleFromDiff(diff: string, fileName = ""): string | undefined {
  if (!/<title/i.test(diff)) return undefined;
  const lines = readDiffLines(diff).filter(({ kind }) => kind === "add" || kind === "ctx");
  const title = htmlDocumentTitle(lines.map(({ body }) => body).join("\n"), fileName);
  return title && /^(?:canvas|artifact)$/i.test(title) ? undefined : title;
}
