import { readMediaPage, videoPermissions, withQuery } from "./embed.ts";
import type { MediaEmbed, MediaPage, MediaService } from "./embed.ts";

const audioPermissions = "autoplay; encrypted-media";
const spotifyPermissions =
  "autoplay; clipboard-write; encrypted-media; fullscreen; picture-in-picture";

const spotifyPath =
  /^(?:\/intl-[A-Za-z-]+)?(\/embed)?\/(track|album|playlist|episode|show|artist)\/([A-Za-z0-9]{22})$/;
const spotifyUri = /^spotify:(track|album|playlist|episode|show|artist):([A-Za-z0-9]{22})$/;

function spotifyEmbed({ path, query, address }: MediaPage): MediaEmbed | undefined {
  const inPath = spotifyPath.exec(path);
  const inQuery = path === "/embed" ? spotifyUri.exec(query.get("uri") ?? "") : null;
  const [type, id] = inPath?.slice(2) ?? inQuery?.slice(1) ?? [];
  if (!type || !id) return undefined;
  const isPage = inPath !== null && !inPath[1];
  return {
    platform: "spotify",
    platformLabel: "Spotify",
    key: `spotify:${type}:${id}`,
    url: isPage ? address : `https://open.spotify.com/${type}/${id}`,
    embedUrl: `https://open.spotify.com/embed/${type}/${id}?utm_source=generator`,
    kind: "audio",
    height: type === "track" || type === "episode" ? 152 : 352,
    allow: spotifyPermissions,
  };
}

const applePath =
  /^\/[a-z]{2}\/(album|song|playlist|podcast)\/(?:[^/]+\/)?(id\d+|\d+|pl\.[a-z0-9]+)$/i;

/** Albums and podcasts; `i` names one song or episode of them. */
function appleEmbed(page: MediaPage): MediaEmbed | undefined {
  const [, writtenType = "", id = ""] = applePath.exec(page.path) ?? [];
  const type = writtenType.toLowerCase();
  const site = page.host.replace(/^embed\./, "");
  const isPodcast = site === "podcasts.apple.com";
  if (!type || isPodcast !== (type === "podcast")) return undefined;

  const platform = isPodcast ? "apple_podcasts" : "apple_music";
  const i = /^\d+$/.exec(page.query.get("i") ?? "")?.[0];
  const part = isPodcast ? "episode" : "song";
  return {
    platform,
    platformLabel: isPodcast ? "Apple Podcasts" : "Apple Music",
    key: `${platform}:${i ? `${part}:${i}` : `${type}:${id}`}`,
    url: page.host === site ? page.address : withQuery(`https://${site}${page.path}`, { i }),
    embedUrl: withQuery(`https://embed.${site}${page.path}`, { i }),
    kind: "audio",
    height: i || type === "song" ? 175 : 450,
    allow: videoPermissions,
  };
}

const soundCloudHost = "soundcloud.com";
const soundCloudWidgetHost = "w.soundcloud.com";
const soundCloudPath =
  /^\/[\w-]+\/(sets\/)?(?!(?:tracks|albums|popular-tracks|sets|reposts|likes)(?:\/|$))[\w-]+(?:\/s-\w+)?$/i;

function soundCloudEmbed(page: MediaPage): MediaEmbed | undefined {
  if (page.host === soundCloudWidgetHost) {
    const shown = page.path === "/player" ? readMediaPage(page.query.get("url")) : undefined;
    return shown?.host === soundCloudHost ? soundCloudEmbed(shown) : undefined;
  }
  const match = soundCloudPath.exec(page.path);
  if (!match) return undefined;
  const url = `https://${soundCloudHost}${page.path}`;
  return {
    platform: "soundcloud",
    platformLabel: "SoundCloud",
    key: `soundcloud:${url}`,
    url,
    embedUrl: withQuery(`https://${soundCloudWidgetHost}/player/`, {
      url,
      auto_play: "false",
      visual: "false",
    }),
    kind: "audio",
    height: match[1] ? 300 : 166,
    allow: audioPermissions,
  };
}

/**
 * The player of a SoundCloud page whose number in the service's API is known: it also plays what
 * the page hides.
 */
export function soundCloudApiEmbed(address: unknown, apiPath: string): MediaEmbed | null {
  const page = readMediaPage(address);
  const embed = page && Object.hasOwn(soundCloud, page.host) && soundCloudEmbed(page);
  const list = /^(tracks|playlists)\/[1-9]\d{0,18}$/.exec(apiPath)?.[1];
  if (!embed || !list || embed.url.includes("/sets/") !== (list === "playlists")) return null;
  const player = new URL(embed.embedUrl);
  player.searchParams.set("url", `https://api.soundcloud.com/${apiPath}`);
  return { ...embed, embedUrl: player.href };
}

const soundCloud: MediaService = {
  [soundCloudHost]: soundCloudEmbed,
  [soundCloudWidgetHost]: soundCloudEmbed,
};

const uuid = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

function tidalEmbed({ host, path }: MediaPage): MediaEmbed | undefined {
  const pattern =
    host === "embed.tidal.com"
      ? /^\/(track|album|playlist)s\/([^/]+)$/
      : /^(?:\/browse)?(?:\/album\/\d+)?\/(track|album|playlist)\/([^/]+)(?:\/u)?$/i;
  const [, writtenType = "", id = ""] = pattern.exec(path) ?? [];
  const type = writtenType.toLowerCase();
  if (!(type === "playlist" ? uuid : /^\d+$/).test(id)) return undefined;
  return {
    platform: "tidal",
    platformLabel: "TIDAL",
    key: `tidal:${type}:${id}`,
    url: `https://tidal.com/${type}/${id}`,
    embedUrl: `https://embed.tidal.com/${type}s/${id}`,
    kind: "audio",
    height: type === "track" ? 120 : 275,
    allow: audioPermissions,
  };
}

function deezerEmbed({ host, path }: MediaPage): MediaEmbed | undefined {
  const pattern =
    host === "widget.deezer.com"
      ? /^\/widget\/(?:auto|light|dark)\/track\/([1-9]\d{0,18})$/
      : /^(?:\/[a-z]{2})?\/track\/([1-9]\d{0,18})$/i;
  const id = pattern.exec(path)?.[1];
  if (!id) return undefined;
  return {
    platform: "deezer",
    platformLabel: "Deezer",
    key: `deezer:track:${id}`,
    url: `https://www.deezer.com/track/${id}`,
    embedUrl: `https://widget.deezer.com/widget/auto/track/${id}`,
    kind: "audio",
    height: 150,
    allow: audioPermissions,
  };
}

export const audioServices: MediaService = {
  ...soundCloud,
  "open.spotify.com": spotifyEmbed,
  "music.apple.com": appleEmbed,
  "embed.music.apple.com": appleEmbed,
  "podcasts.apple.com": appleEmbed,
  "embed.podcasts.apple.com": appleEmbed,
  "tidal.com": tidalEmbed,
  "listen.tidal.com": tidalEmbed,
  "embed.tidal.com": tidalEmbed,
  "deezer.com": deezerEmbed,
  "widget.deezer.com": deezerEmbed,
};
