import { audioServices } from "./media-embeds/audio.ts";
import { readMediaPage } from "./media-embeds/embed.ts";
import type { MediaEmbed } from "./media-embeds/embed.ts";
import { socialServices } from "./media-embeds/social.ts";
import { videoServices } from "./media-embeds/video.ts";
import { youTube } from "./media-embeds/youtube.ts";

export { soundCloudApiEmbed } from "./media-embeds/audio.ts";
export { parseTimeOffset, safeMediaUrl } from "./media-embeds/embed.ts";
export type { MediaEmbed, MediaPlatform } from "./media-embeds/embed.ts";
export { dailymotionId } from "./media-embeds/video.ts";
export { youTubeEmbed } from "./media-embeds/youtube.ts";

const services = new Map(
  [youTube, videoServices, audioServices, socialServices].flatMap(Object.entries),
);

/** The official player for a page of a service that we know; nothing for any other address. */
export function detectMediaEmbed(address: unknown): MediaEmbed | null {
  const page = readMediaPage(address);
  return (page && services.get(page.host)?.(page)) ?? null;
}
