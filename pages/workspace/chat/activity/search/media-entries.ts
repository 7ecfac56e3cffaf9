import { isGroundingRedirectHost } from "@zundra/protocol/addresses";
import { decodeEntities } from "@zundra/protocol/html-entities";
import { mergeMediaResult } from "@zundra/protocol/media-results";
import { classifyLink } from "../../../facts/links/link-safety.ts";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { documentLanguage } from "../../../store/page/language-preference.ts";
import { communityEmbedOf } from "../media/embed-registry.ts";
import { recordsIn } from "../media/media-result.ts";
import type { Fields } from "../media/media-result.ts";

const platformNames = new Map([
  ["youtube", "YouTube"],
  ["youtube_music", "YouTube Music"],
  ["bilibili", "Bilibili"],
  ["tiktok", "TikTok"],
  ["instagram", "Instagram"],
  ["x", "X"],
  ["ted", "TED"],
  ["vimeo", "Vimeo"],
  ["facebook", "Facebook"],
  ["dailymotion", "Dailymotion"],
  ["spotify", "Spotify"],
  ["apple_music", "Apple Music"],
  ["apple_podcasts", "Apple Podcasts"],
  ["soundcloud", "SoundCloud"],
  ["tidal", "TIDAL"],
  ["deezer", "Deezer"],
  ["netease", "网易云音乐"],
  ["xiaoyuzhou", "小宇宙"],
]);

export const platformLabel = (platform: unknown): string | undefined =>
  platformNames.get(firstText([platform]));

/** A page outside; nothing for what may not be opened, or only leads to its page. */
export function outsideAddress(address: unknown): string | undefined {
  const target = typeof address === "string" ? classifyLink(address) : undefined;
  const isPage = target?.kind === "external" && !isGroundingRedirectHost(target.value);
  return isPage ? target.value : undefined;
}

/** A film or a song that was found, with what is known of it. */
export interface FoundEntry {
  key: string;
  url: string;
  entry: Fields;
  platform: string;
}

/** What was found, each thing once, whatever its addresses. */
export function foundMedia(list: unknown): FoundEntry[] {
  const found = new Map<string, FoundEntry>();
  for (const entry of recordsIn(list)) {
    const url = outsideAddress(entry.url);
    if (url === undefined) continue;
    const embed = communityEmbedOf(entry);
    const key = embed?.key ?? url;
    const known = found.get(key);
    const platform =
      platformLabel(embed?.platform ?? entry.platform) ??
      embed?.platformLabel ??
      sourceHostName(url);
    found.set(
      key,
      known
        ? { ...known, entry: mergeMediaResult(known.entry, entry) }
        : { key, url, entry, platform },
    );
  }
  return [...found.values()];
}

export const decodedText = (...values: unknown[]): string => decodeEntities(firstText(values));

export function dateText(value: unknown): string {
  const date = new Date(firstText([value]) || Number.NaN);
  if (Number.isNaN(date.getTime())) return "";
  return date.toLocaleDateString(documentLanguage(), {
    year: "numeric",
    month: "short",
    day: "numeric",
  });
}
