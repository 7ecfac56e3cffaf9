import { readMediaPage, socialPost, videoPermissions, wideVideo, withQuery } from "./embed.ts";
import type { MediaEmbed, MediaPage, MediaService } from "./embed.ts";

const instagramPath = /^(?:\/[\w.]+)?\/(p|reels?|tv)\/([\w-]+)(\/embed(?:\/captioned)?)?$/i;

function instagramEmbed({ path, address }: MediaPage): MediaEmbed | undefined {
  const [, writtenType, id, embed] = instagramPath.exec(path) ?? [];
  if (!writtenType || !id) return undefined;
  const type = writtenType.toLowerCase().replace("reels", "reel");
  const post = `https://www.instagram.com/${type}/${id}/`;
  return {
    platform: "instagram",
    platformLabel: type === "reel" ? "Instagram Reel" : "Instagram",
    key: `instagram:${id}`,
    url: embed ? post : address,
    embedUrl: `${post}embed/captioned/?cr=1`,
    kind: "social",
    height: 600,
    allow: videoPermissions,
  };
}

function threadsEmbed({ path, address }: MediaPage): MediaEmbed | undefined {
  const [, postPath, id, embed] = /^(\/(?:@[\w.]+\/post|t)\/([\w-]+))(\/embed)?$/.exec(path) ?? [];
  if (!postPath || !id) return undefined;
  const post = `https://www.threads.com${postPath}`;
  return {
    ...socialPost,
    platform: "threads",
    platformLabel: "Threads",
    key: `threads:${id}`,
    url: embed ? post : address,
    embedUrl: `${post}/embed/`,
  };
}

const xPlayer = "https://platform.twitter.com/embed/Tweet.html";
const xPath = /^\/(?:i\/web|\w+)\/status(?:es)?\/(\d{1,25})(?:\/(?:photo|video)\/\d+)?$/;

function xEmbed({ host, path, query, address }: MediaPage): MediaEmbed | undefined {
  const isPlayer = host === "platform.twitter.com";
  const id = isPlayer
    ? path === "/embed/Tweet.html" && /^\d{1,25}$/.exec(query.get("id") ?? "")?.[0]
    : xPath.exec(path)?.[1];
  if (!id) return undefined;
  return {
    ...socialPost,
    platform: "x",
    platformLabel: "X",
    key: `x:${id}`,
    url: isPlayer ? `https://x.com/i/status/${id}` : address,
    embedUrl: withQuery(xPlayer, { id, dnt: "true" }),
  };
}

const facebookSite = "https://www.facebook.com";
const facebookVideoPath = /^(?:\/reel|(?:\/[^/]+)?\/videos)\/(\d+)$/;

function facebookVideo({ path, query }: MediaPage): { id: string; url: string } | undefined {
  const isPlayerPage = path === "/watch" || path === "/video.php";
  const asked = isPlayerPage ? /^\d+$/.exec(query.get("v") ?? "")?.[0] : undefined;
  if (asked) return { id: asked, url: `${facebookSite}/watch/?v=${asked}` };
  const id = facebookVideoPath.exec(path)?.[1];
  return id ? { id, url: `${facebookSite}${path}/` } : undefined;
}

function facebookPost(page: MediaPage): MediaEmbed | undefined {
  const common = { platform: "facebook", platformLabel: "Facebook" } as const;
  const video = facebookVideo(page);
  if (video) {
    const { id, url } = video;
    const embedUrl = withQuery(`${facebookSite}/plugins/video.php`, { href: url });
    return { ...wideVideo, ...common, key: `facebook:video:${id}`, url, embedUrl };
  }
  if (!/^\/[^/]+\/posts\/[A-Za-z0-9]+$/.test(page.path)) return undefined;
  const url = `${facebookSite}${page.path}/`;
  const embedUrl = withQuery(`${facebookSite}/plugins/post.php`, { href: url, show_text: "true" });
  return { ...socialPost, ...common, key: `facebook:${page.path}`, url, embedUrl };
}

/** The players of Facebook, by what they show. */
const facebookPlugins = new Map([
  ["/plugins/video.php", "video"],
  ["/plugins/post.php", "social"],
]);

function facebookEmbed(page: MediaPage): MediaEmbed | undefined {
  const kind = facebookPlugins.get(page.path);
  if (!kind) return facebookPost(page);
  const shown = readMediaPage(page.query.get("href"));
  if (!shown || !/^(?:m\.)?facebook\.com$/.test(shown.host)) return undefined;
  const embed = facebookPost(shown);
  return embed?.kind === kind ? embed : undefined;
}

const blueskyDid = String.raw`(did:plc:[a-z2-7]{24}|did:web:[a-z0-9.-]+)`;
const blueskyPath = new RegExp(`^/profile/${blueskyDid}/post/([a-z0-9]+)$`);
const blueskyPlayerPath = new RegExp(`^/embed/${blueskyDid}/app\\.bsky\\.feed\\.post/([a-z0-9]+)$`);

function blueskyEmbed({ host, path }: MediaPage): MediaEmbed | undefined {
  const pattern = host === "embed.bsky.app" ? blueskyPlayerPath : blueskyPath;
  const [, did, id] = pattern.exec(path) ?? [];
  if (!did || !id) return undefined;
  return {
    ...socialPost,
    platform: "bluesky",
    platformLabel: "Bluesky",
    key: `bluesky:${did}:${id}`,
    url: `https://bsky.app/profile/${did}/post/${id}`,
    embedUrl: `https://embed.bsky.app/embed/${did}/app.bsky.feed.post/${id}`,
  };
}

export const socialServices: MediaService = {
  "instagram.com": instagramEmbed,
  "threads.com": threadsEmbed,
  "threads.net": threadsEmbed,
  "x.com": xEmbed,
  "mobile.x.com": xEmbed,
  "twitter.com": xEmbed,
  "mobile.twitter.com": xEmbed,
  "platform.twitter.com": xEmbed,
  "facebook.com": facebookEmbed,
  "m.facebook.com": facebookEmbed,
  "bsky.app": blueskyEmbed,
  "embed.bsky.app": blueskyEmbed,
};
