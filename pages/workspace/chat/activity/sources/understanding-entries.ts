import { parseAddress } from "@zundra/protocol/addresses";
import { detectMediaEmbed, youTubeEmbed } from "@zundra/protocol/media-embeds";
import { pathBaseName } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { isImagePath, shortenUuidName } from "../../../facts/paths/tool-paths.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { recordsIn } from "../media/media-result.ts";
import type { Fields, MediaResult } from "../media/media-result.ts";

export type SourceTitles = ReadonlyMap<string, string>;

export const isWebAddress = (key: string): boolean => /^https?:\/\//i.test(key);

/** The file or page that a model looked at. */
export const sourceKeyOf = ({ source, url, path }: Fields): string =>
  firstText([source, url, path]);

/** What was looked at: as the tool tells it, or else as it was asked for. */
export function understandingEntries({ items }: MediaResult, args: Fields): Fields[] {
  const told = recordsIn(items);
  if (told.length > 0) return told;
  const { path, url, paths, urls, inputs } = args;
  const named = [path, url, paths, urls]
    .flat()
    .filter((source) => typeof source === "string" && source !== "")
    .map((source) => ({ source }));
  const given = recordsIn(inputs).map((input) => ({ ...input, source: input.path ?? input.url }));
  return [...named, ...given];
}

export const youTubeLabel = "YouTube · ";

/** What the thing is called that a model looked at. */
export function sourceLabelOf(entry: Fields, titles: SourceTitles): string {
  const key = sourceKeyOf(entry);
  const film = youTubeEmbed(key);
  const embedKey = film ? `youtube:${film.videoId}` : detectMediaEmbed(key)?.key;
  const known = titles.get(key) ?? (embedKey && titles.get(embedKey));
  if (known) return known;

  const title = firstText([entry.title, entry.label]);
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
export function coverageText({ coverage }: Fields): string {
  if (!isRecord(coverage)) return "";
  const { startSeconds, endSeconds, sheets, range } = coverage;
  const end = Number(endSeconds ?? Number.NaN);
  const time = Number.isFinite(end) && `${clock(Number(startSeconds ?? 0))}–${clock(end)}`;
  const names = Array.isArray(sheets) && sheets.join(", ");
  return [time, names, firstText([range])].filter(Boolean).join(" · ");
}
