import { parseTimeOffset, readMediaPage, verticalVideo, wideVideo, withQuery } from "./embed.ts";
import type { MediaEmbed, MediaPage, MediaService } from "./embed.ts";

const bilibiliSite = "https://www.bilibili.com";
const bilibiliPlayer = "https://player.bilibili.com/player.html";

interface BilibiliVideo {
  parameter: "episodeId" | "bvid" | "aid";
  id: string;
}

/** The ids that a page's address names, from its path or its query. */
function bilibiliIds({ host, path, query }: MediaPage) {
  const [, bvid, aid] = /^\/video\/(?:bv([a-z0-9]{10})|av(\d+))$/i.exec(path) ?? [];
  const episodeId = /^\/bangumi\/play\/ep(\d+)$/.exec(path)?.[1];
  const isPlayer = host === "player.bilibili.com" && path === "/player.html";
  const isList = /^\/(?:list|medialist\/play)\/[^/]+$/.test(path);
  return {
    isPlayer,
    isList,
    episodeId: isPlayer ? query.get("episodeId") : episodeId,
    bvid: isPlayer || isList ? query.get("bvid") : bvid && `BV${bvid}`,
    aid: isPlayer ? query.get("aid") : aid,
  };
}

function bilibiliVideo(ids: ReturnType<typeof bilibiliIds>): BilibiliVideo | undefined {
  const { episodeId, bvid, aid } = ids;
  if (episodeId && /^\d+$/.test(episodeId)) return { parameter: "episodeId", id: episodeId };
  if (bvid && /^BV[A-Za-z0-9]{10}$/.test(bvid)) return { parameter: "bvid", id: bvid };
  if (aid && /^\d+$/.test(aid)) return { parameter: "aid", id: aid };
  return undefined;
}

function bilibiliPage({ parameter, id }: BilibiliVideo): string {
  if (parameter === "episodeId") return `${bilibiliSite}/bangumi/play/ep${id}`;
  return `${bilibiliSite}/video/${parameter === "aid" ? "av" : ""}${id}`;
}

function bilibiliEmbed(page: MediaPage): MediaEmbed | undefined {
  const ids = bilibiliIds(page);
  const video = bilibiliVideo(ids);
  if (!video) return undefined;
  const { query } = page;
  const numbered = (name: string, pattern: RegExp) => pattern.exec(query.get(name) ?? "")?.[0];
  const part = /^[1-9]\d{0,5}$/;
  const p = numbered("p", part) ?? (ids.isPlayer ? numbered("page", part) : undefined);
  const cid = ids.isPlayer ? numbered("cid", /^\d+$/) : undefined;
  const t = parseTimeOffset(query.get("t"));
  const { parameter, id } = video;
  return {
    ...wideVideo,
    platform: "bilibili",
    platformLabel: "Bilibili",
    key: `bilibili:${parameter}:${id}:${cid ? `cid:${cid}` : (p ?? 1)}`,
    url: ids.isPlayer || ids.isList ? withQuery(bilibiliPage(video), { p, t }) : page.address,
    embedUrl: withQuery(bilibiliPlayer, {
      [parameter]: id,
      p,
      cid,
      t,
      autoplay: 0,
      poster: 1,
      danmaku: 0,
    }),
  };
}

function tikTokEmbed({ path, address }: MediaPage): MediaEmbed | undefined {
  const id = /^\/@[^/]+\/(?:video|photo)\/(\d{10,25})$/.exec(path)?.[1];
  if (!id) return undefined;
  return {
    ...verticalVideo,
    platform: "tiktok",
    platformLabel: "TikTok",
    key: `tiktok:${id}`,
    url: address,
    embedUrl: `https://www.tiktok.com/player/v1/${id}?music_info=1&description=1`,
  };
}

function vimeoEmbed({ host, path, query, fragment }: MediaPage): MediaEmbed | undefined {
  const pattern =
    host === "player.vimeo.com"
      ? /^\/video\/(\d+)$/
      : /^(?:\/channels\/[^/]+|\/groups\/[^/]+\/videos)?\/(\d+)(?:\/([a-z0-9]{6,32}))?$/i;
  const [, id, pathHash] = pattern.exec(path) ?? [];
  if (!id) return undefined;
  // Unlisted videos open only with this second part of their address.
  const h = /^[a-z0-9]{6,32}$/i.exec(pathHash ?? query.get("h") ?? "")?.[0];
  const start = parseTimeOffset(fragment.get("t"));
  const time = start ? `#t=${start}s` : "";
  return {
    ...wideVideo,
    platform: "vimeo",
    platformLabel: "Vimeo",
    key: `vimeo:${id}`,
    url: `https://vimeo.com/${id}${h ? `/${h}` : ""}${time}`,
    embedUrl: `${withQuery(`https://player.vimeo.com/video/${id}`, { h, dnt: 1 })}${time}`,
  };
}

function tedEmbed({ path }: MediaPage): MediaEmbed | undefined {
  const slug = /^\/talks\/(\w+)$/.exec(path)?.[1];
  if (!slug) return undefined;
  return {
    ...wideVideo,
    platform: "ted",
    platformLabel: "TED",
    key: `ted:${slug}`,
    url: `https://www.ted.com/talks/${slug}`,
    embedUrl: `https://embed.ted.com/talks/${slug}`,
  };
}

const dailymotionPlayerHost = "geo.dailymotion.com";
const dailymotionPlayerPath = /^\/player\/[A-Za-z0-9]+\.html$/;

function dailymotionVideoId({ host, path, query }: MediaPage): string | undefined {
  let id: string | null | undefined;
  if (host === "dai.ly") id = path.slice(1);
  if (host === "dailymotion.com") id = /^\/video\/([^/_]+)(?:_[^/]*)?$/.exec(path)?.[1];
  if (host === dailymotionPlayerHost && dailymotionPlayerPath.test(path)) id = query.get("video");
  return id && /^[A-Za-z0-9]+$/.test(id) ? id : undefined;
}

export function dailymotionId(address: unknown): string | undefined {
  const page = readMediaPage(address);
  return page && dailymotionVideoId(page);
}

/**
 * Only addresses of the player: which of a site's players may be used is known to that site alone.
 */
function dailymotionEmbed(page: MediaPage): MediaEmbed | undefined {
  const video = dailymotionVideoId(page);
  if (!video) return undefined;
  return {
    ...wideVideo,
    platform: "dailymotion",
    platformLabel: "Dailymotion",
    key: `dailymotion:${video}`,
    url: `https://www.dailymotion.com/video/${video}`,
    embedUrl: withQuery(`https://${page.host}${page.path}`, { video }),
  };
}

export const videoServices: MediaService = {
  "bilibili.com": bilibiliEmbed,
  "m.bilibili.com": bilibiliEmbed,
  "player.bilibili.com": bilibiliEmbed,
  "tiktok.com": tikTokEmbed,
  "m.tiktok.com": tikTokEmbed,
  "vimeo.com": vimeoEmbed,
  "player.vimeo.com": vimeoEmbed,
  "ted.com": tedEmbed,
  "embed.ted.com": tedEmbed,
  [dailymotionPlayerHost]: dailymotionEmbed,
};
