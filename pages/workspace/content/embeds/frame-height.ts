import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { isRecord } from "@zundra/protocol/values";

/** What a player says of itself. */
export interface FrameNews {
  height?: number;
  /** It can't play this. */
  hasFailed?: boolean;
}

const brokenCodes = new Set<unknown>([1001, 2001, 3001]);

function instagramHeight(data: unknown): unknown {
  if (typeof data !== "string" || data.length >= 4096) return undefined;
  try {
    const message: unknown = JSON.parse(data);
    const isMeasure = isRecord(message) && message.type === "MEASURE" && isRecord(message.details);
    return isMeasure ? (message.details as Record<string, unknown>).height : undefined;
  } catch {
    return undefined;
  }
}

function toldHeight({ platform }: MediaEmbed, data: unknown, id: string): unknown {
  switch (platform) {
    case "threads":
      return typeof data === "string" && /^\d{1,4}$/.test(data) ? Number(data) : data;
    case "bluesky":
      return isRecord(data) && data.id === id ? data.height : undefined;
    case "instagram":
      return instagramHeight(data);
    default:
      return isRecord(data) ? data.height : undefined;
  }
}

/** How a player's message changes its card; `id` is what we called the player. */
export function readFrameNews(embed: MediaEmbed, data: unknown, id: string): FrameNews {
  if (embed.platform === "tiktok" && isRecord(data) && data["x-tiktok-player"] === true) {
    const code = isRecord(data.value) ? data.value.errorCode : undefined;
    if (data.type === "onPlayerError" && brokenCodes.has(code)) return { hasFailed: true };
  }
  const height = toldHeight(embed, data, id);
  const isHeight = typeof height === "number" && Number.isFinite(height) && height > 0;
  return isHeight ? { height: Math.ceil(Math.min(Math.max(height, 80), 1600)) } : {};
}
