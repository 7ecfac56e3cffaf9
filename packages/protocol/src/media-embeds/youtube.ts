import {
  parseTimeOffset,
  readMediaPage,
  verticalVideo,
  videoPermissions,
  wideVideo,
  withQuery,
} from "./embed.ts";
import type { MediaEmbed, MediaPage, MediaService } from "./embed.ts";

const mainSite = "https://www.youtube.com";
const playerSite = "https://www.youtube-nocookie.com";
const shortHost = "youtu.be";
const musicHost = "music.youtube.com";

const allow = `${videoPermissions}; clipboard-write`;
const playerOptions = { rel: 0, playsinline: 1 };

export interface YouTubeVideo {
  videoId: string;
  url: string;
  embedUrl: string;
  isShorts: boolean;
}

function videoIdOf({ host, path, query }: MediaPage): string | undefined {
  const id =
    host === shortHost
      ? path.slice(1)
      : path === "/watch"
        ? query.get("v")
        : /^\/(?:embed|shorts|live)\/([^/]+)$/.exec(path)?.[1];
  return id && id !== "videoseries" && /^[\w-]{11}$/.test(id) ? id : undefined;
}

function videoOf(page: MediaPage): YouTubeVideo | undefined {
  const videoId = videoIdOf(page);
  if (!videoId) return undefined;
  const start =
    parseTimeOffset(page.query.get("start")) ??
    parseTimeOffset(page.query.get("t")) ??
    parseTimeOffset(page.fragment.get("t"));
  return {
    videoId,
    url: page.path.startsWith("/embed/")
      ? withQuery(`${mainSite}/watch`, { v: videoId, t: start })
      : page.address,
    embedUrl: withQuery(`${playerSite}/embed/${videoId}`, { ...playerOptions, start }),
    isShorts: page.path.startsWith("/shorts/"),
  };
}

function playlistOf({ path, query }: MediaPage): MediaEmbed | undefined {
  const list = query.get("list") ?? "";
  const isPlaylist = path === "/playlist" || path === "/embed/videoseries";
  if (!isPlaylist || !/^[\w-]{8,80}$/.test(list)) return undefined;
  return {
    ...wideVideo,
    platform: "youtube",
    platformLabel: "YouTube",
    key: `youtube:playlist:${list}`,
    url: withQuery(`${mainSite}/playlist`, { list }),
    embedUrl: withQuery(`${playerSite}/embed/videoseries`, { list, ...playerOptions }),
    allow,
  };
}

function embedOf(page: MediaPage): MediaEmbed | undefined {
  const video = videoOf(page);
  if (!video) return playlistOf(page);
  const { videoId, url, embedUrl, isShorts } = video;
  const isMusic = page.host === musicHost;
  return {
    ...(isShorts ? verticalVideo : wideVideo),
    ...(isMusic && { kind: "audio" }),
    platform: isMusic ? "youtube_music" : "youtube",
    platformLabel: isMusic ? "YouTube Music" : isShorts ? "YouTube Shorts" : "YouTube",
    key: `youtube:${videoId}`,
    url,
    embedUrl,
    allow,
  };
}

export const youTube: MediaService = {
  "youtube.com": embedOf,
  "m.youtube.com": embedOf,
  [musicHost]: embedOf,
  "youtube-nocookie.com": embedOf,
  [shortHost]: embedOf,
};

/** The video that a YouTube address shows. */
export function youTubeEmbed(address: unknown): YouTubeVideo | null {
  const page = readMediaPage(address);
  return (page && Object.hasOwn(youTube, page.host) && videoOf(page)) || null;
}
