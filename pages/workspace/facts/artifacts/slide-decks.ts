import { pathBaseName } from "@zundra/protocol/paths";
import { deckName } from "../icons/file-icon-kind.ts";

const pageEnding = /\.x?html?$/i;

export function isDeckFileName(path: string): boolean {
  const name = pathBaseName(path);
  return pageEnding.test(name) && deckName.test(name.replace(pageEnding, ""));
}

const slide =
  /<section\b[^<>]*(?:\bw-\[1280px\]|style=["'][^"']*width\s*:\s*1280px|\bdata-slide\b|class=["'](?:[^"']*\s)?slide(?=[\s"']))/i;

/** Whether a page is a presentation, by its content or else by its name. */
export const isSlideDeckHtml = (html: string, path = ""): boolean =>
  /\bdata-zundra-deck\b/i.test(html) || slide.test(html) || isDeckFileName(path);

/** "pitch-deck_v2.html" is "pitch deck v2". */
export function deckTitle(title: string, path: string): string {
  const given = title.trim().replace(pageEnding, "").trim();
  const name = pathBaseName(path).replace(pageEnding, "");
  return given || name.replace(/[-_]+/g, " ").trim() || "Presentation";
}
