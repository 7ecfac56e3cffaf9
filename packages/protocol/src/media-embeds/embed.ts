import { parseAddress } from "../addresses.ts";

export type MediaPlatform =
  | "youtube"
  | "youtube_music"
  | "spotify"
  | "apple_music"
  | "apple_podcasts"
  | "bilibili"
  | "tiktok"
  | "instagram"
  | "threads"
  | "x"
  | "soundcloud"
  | "tidal"
  | "deezer"
  | "vimeo"
  | "ted"
  | "dailymotion"
  | "facebook"
  | "bluesky";

/** The official player of a page on another service. */
export interface MediaEmbed {
  platform: MediaPlatform;
  platformLabel: string;
  /** `<platform>:<id>`: the same for every address of one thing. */
  key: string;
  /** The page to open. */
  url: string;
  /** The player for a frame. */
  embedUrl: string;
  kind: "video" | "audio" | "social";
  /** Of a video. */
  aspectRatio?: "16:9" | "9:16";
  /** Of anything else, in pixels. */
  height?: number;
  /** What the frame may do. */
  allow?: string;
}

/** A page of a service, taken apart. */
export interface MediaPage {
  /** Without "www.". */
  host: string;
  /** Without the last "/". */
  path: string;
  query: URLSearchParams;
  fragment: URLSearchParams;
  address: string;
}

/** What a service makes of its pages, by host. */
export type MediaService = Readonly<Record<string, (page: MediaPage) => MediaEmbed | undefined>>;

export const videoPermissions = "autoplay; encrypted-media; fullscreen; picture-in-picture";

export const wideVideo = {
  kind: "video",
  aspectRatio: "16:9",
  allow: videoPermissions,
} as const;
export const verticalVideo = { ...wideVideo, aspectRatio: "9:16" } as const;
export const socialPost = { kind: "social", height: 360 } as const;

/** Nothing for addresses that name a port or a user; others are asked for over https. */
export function safeMediaUrl(address: unknown): URL | null {
  const url = parseAddress(address);
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  if (url.port || url.username || url.password) return null;
  url.protocol = "https:";
  return url;
}

export function readMediaPage(address: unknown): MediaPage | undefined {
  const url = safeMediaUrl(address);
  if (!url) return undefined;
  return {
    host: url.hostname.replace(/^www\./, ""),
    path: url.pathname.replace(/\/$/, ""),
    query: url.searchParams,
    fragment: new URLSearchParams(url.hash.slice(1)),
    address: url.href,
  };
}

/** Seconds of "90", "1m30s" or "1h2m". */
export function parseTimeOffset(text: string | null | undefined): number | undefined {
  const parts = /^(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s?)?$/.exec(text ?? "");
  if (!parts) return undefined;
  const [hours, minutes, seconds] = parts.slice(1).map((part) => Number(part ?? 0));
  const total = (hours ?? 0) * 3600 + (minutes ?? 0) * 60 + (seconds ?? 0);
  return Number.isSafeInteger(total) && total > 0 ? total : undefined;
}

/** `address` with those of `parameters` that have a value. */
export function withQuery(
  address: string,
  parameters: Record<string, string | number | undefined>,
): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) {
    if (value !== undefined) query.append(name, String(value));
  }
  const text = query.toString();
  return text ? `${address}?${text}` : address;
}
