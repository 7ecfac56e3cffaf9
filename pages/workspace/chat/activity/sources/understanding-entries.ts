import { parseAddress } from "@zundra/protocol/addresses";
import { detectMediaEmbed, youTubeEmbed } from "@zundra/protocol/media-embeds";
import { pathBaseName } from "@zundra/protocol/paths";
import { type LookedAt, lookedAtOf } from "@zundra/protocol/tool-finds/looked-at";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { isImagePath, shortenUuidName } from "../../../facts/paths/tool-paths.ts";
import { recordsIn } from "../media/media-result.ts";
import type { Fields, MediaResult } from "../media/media-result.ts";

export type SourceTitles = ReadonlyMap<string, string>;

export const isWebAddress = (key: string): boolean => /^https?:\/\//i.test(key);

/** What was looked at: as the tool tells it, or else as it was asked for. */
export function understandingEntries({ items }: MediaResult, args: Fields): LookedAt[] {
  const told = recordsIn(items);
  if (told.length > 0) return told.map(lookedAtOf);
  const { path, url, paths, urls, inputs } = args;
  const named = [path, url, paths, urls]
    .flat()
    .filter((source) => typeof source === "string" && source !== "")
    .map((source) => ({ source }));
  return [...named, ...recordsIn(inputs)].map(lookedAtOf);
}

export const youTubeLabel = "YouTube · ";

/** What the thing is called that a model looked at. */
export function sourceLabelOf({ source: key, title }: LookedAt, titles: SourceTitles): string {
  const film = youTubeEmbed(key);
  const embedKey = film ? `youtube:${film.videoId}` : detectMediaEmbed(key)?.key;
  const known = titles.get(key) ?? (embedKey && titles.get(embedKey));
  if (known) return known;

  if (isWebAddress(key)) {
    const last = parseAddress(key)?.pathname.split("/").at(-1);
    if (title && title !== last && !isWebAddress(title)) return title;
    return film ? youTubeLabel + film.videoId : sourceHostName(key);
  }
  const name = title || pathBaseName(key) || key;
  return isImagePath(key) ? shortenUuidName(name) : name;
}

const clock = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;

/** Which part of it was looked at: minutes, sheets, pages. */
export function coverageText({ coverage }: LookedAt): string {
  const { startSeconds = 0, endSeconds, range } = coverage ?? {};
  const time = endSeconds !== undefined && `${clock(startSeconds)}–${clock(endSeconds)}`;
  return [time, range].filter(Boolean).join(" · ");
}
