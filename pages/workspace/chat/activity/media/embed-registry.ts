import { dailymotionId, detectMediaEmbed, soundCloudApiEmbed } from "@zundra/protocol/media-embeds";
import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { isRecord } from "@zundra/protocol/values";
import { classifyLink } from "../../../facts/links/link-safety.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { recordsIn } from "./media-result.ts";
import type { Fields, MediaResult } from "./media-result.ts";

/** Something that plays, with all that is known of it. */
export interface PlayableEntry {
  entry: Fields;
  embed: MediaEmbed | undefined;
  kind: MediaEmbed["kind"];
}

/** What can be played in a turn, by the key of its player and by its addresses. */
export type EmbedRegistry = Map<string, PlayableEntry>;

const embedOf = (address: unknown) => detectMediaEmbed(address) ?? undefined;

const blueskyPost = /^https?:\/\/[^/]+\/profile\/[a-z\d.-]+\/post\/([a-z\d]+)\/?(?:[?#].*)?$/i;

/** The official player of what a tool found; nothing where there is none. */
export function communityEmbedOf(entry: Fields): MediaEmbed | undefined {
  const given = isRecord(entry.embedSpec) ? entry.embedSpec : entry.embed;
  const spec: Fields = isRecord(given) ? given : {};
  const url = firstText([entry.url, spec.url]);
  if (!url) return embedOf(spec.embedUrl) ?? embedOf(entry.embedUrl);
  return embedOf(url) ?? toldEmbed(entry, spec, url);
}

/** Some pages don't tell which player is theirs; then it must fit what the page shows. */
function toldEmbed(entry: Fields, spec: Fields, url: string): MediaEmbed | undefined {
  if (entry.platform === "dailymotion") {
    const embed = embedOf(entry.embedUrl ?? spec.embedUrl);
    const id = dailymotionId(url);
    return embed?.platform === "dailymotion" && id && embed.key === `dailymotion:${id}`
      ? embed
      : undefined;
  }
  if (entry.platform === "bluesky") {
    const embed = embedOf(entry.canonicalUrl);
    const id = blueskyPost.exec(url)?.[1];
    const isSame = embed?.platform === "bluesky" && id && embed.key.endsWith(`:${id}`);
    return isSame ? { ...embed, url } : undefined;
  }
  return undefined;
}

function soundCloudEmbed({ audioIdentity, url }: Fields): MediaEmbed | undefined {
  const { platform, sourceUrl, id } = isRecord(audioIdentity) ? audioIdentity : {};
  const isOwn = platform === "soundcloud" && sourceUrl === url && typeof id === "string";
  return (isOwn && soundCloudApiEmbed(url, id)) || undefined;
}

function externalAddress(address: unknown): string | undefined {
  const target = typeof address === "string" ? classifyLink(address) : undefined;
  return target?.kind === "external" ? target.value : undefined;
}

/** Adds what a tool found that can be played. What has a player stays when found again. */
export function groupMediaEmbeds(
  registry: EmbedRegistry,
  result: MediaResult,
  isAudioSearch = false,
): void {
  const register = (entry: Fields, fallback?: MediaEmbed["kind"], others: unknown[] = []) => {
    const embed = (isAudioSearch ? soundCloudEmbed(entry) : undefined) ?? communityEmbedOf(entry);
    const kind = embed?.kind ?? fallback;
    if (!kind) return;
    const addresses = [entry.url, ...others].flatMap((url) => externalAddress(url) ?? []);
    const keys = [...(embed ? [embed.key] : []), ...addresses.map((url) => `url:${url}`)];
    for (const key of keys) {
      const known = registry.get(key);
      if (!known || (!known.embed && embed)) registry.set(key, { entry, embed, kind });
    }
  };

  const videos = recordsIn(result.videos);
  for (const video of videos) {
    const isAlone = videos.length === 1 && !video.timeline && result.timeline !== undefined;
    register(isAlone ? { ...video, timeline: result.timeline } : video, "video");
  }
  for (const track of recordsIn(result.tracks)) register(track, "audio");
  for (const item of [result.items, result.sources, result.enriched].flatMap(recordsIn)) {
    const merged: Fields = { ...item, ...(isRecord(item.enriched) && item.enriched) };
    const url = item.resolvedUrl ?? merged.url;
    register({ ...merged, url }, undefined, [item.url, merged.url]);
  }
  if (isRecord(result.enriched)) register(result.enriched);
  else if (result.embed ?? result.embedSpec) register(result);
}
