import { parseAddress } from "@zundra/protocol/addresses";
import { detectMediaEmbed, type MediaEmbed } from "@zundra/protocol/media-embeds";
import { type FoundMedia, foundMediaOf, secondsOf } from "@zundra/protocol/tool-finds/media";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";

import type { Research } from "./research.ts";

type Fields = Record<string, unknown>;

/** What a platform tells, in its own types. */
type Told = { [Fact in keyof Omit<FoundMedia, "url" | "platform" | "embedUrl">]?: unknown };

/** Where platforms tell what stands behind an address of theirs. */
const descriptions: Readonly<Record<string, string>> = {
  youtube: "https://www.youtube.com/oembed?format=json&url=",
  youtube_music: "https://www.youtube.com/oembed?format=json&url=",
  vimeo: "https://vimeo.com/api/oembed.json?url=",
  dailymotion: "https://www.dailymotion.com/services/oembed?format=json&url=",
  ted: "https://www.ted.com/services/v1/oembed.json?url=",
  tiktok: "https://www.tiktok.com/oembed?url=",
  spotify: "https://open.spotify.com/oembed?url=",
  soundcloud: "https://soundcloud.com/oembed?format=json&url=",
  deezer: "https://api.deezer.com/oembed?url=",
  tidal: "https://oembed.tidal.com/?url=",
  x: "https://publish.twitter.com/oembed?url=",
};

const largestAnswer = 2 * 1024 * 1024;

/** Asks the platform what it has there. Nothing when it doesn't know the address, or doesn't answer. */
export async function readMediaDetails(
  research: Research,
  address: string,
  signal: AbortSignal,
): Promise<FoundMedia | undefined> {
  const embed = detectMediaEmbed(address);
  if (!embed) return undefined;
  try {
    const details = await detailsOf(research, embed, signal);
    const { platform, url, embedUrl } = embed;
    const found = foundMediaOf({ ...details, platform, url, embedUrl });
    return found.title ? found : undefined;
  } catch {
    signal.throwIfAborted();
    return undefined;
  }
}

function detailsOf(
  research: Research,
  embed: MediaEmbed,
  signal: AbortSignal,
): Promise<Told | undefined> {
  const { platform, url } = embed;
  if (platform === "bilibili") return bilibiliDetails(research, url, signal);
  if (platform.startsWith("apple_")) return appleDetails(research, url, signal);
  const source = descriptions[platform];
  return source
    ? describedDetails(research, source + encodeURIComponent(url), signal)
    : pageDetails(research, url, signal);
}

async function readJson({ web }: Research, address: string, signal: AbortSignal): Promise<Fields> {
  const options = {
    signal,
    maximumBytes: largestAnswer,
    timeoutMs: 8_000,
    accept: "application/json",
  };
  const answer: unknown = JSON.parse((await web.read(address, options)).bytes.toString());
  return isRecord(answer) ? answer : {};
}

async function describedDetails(research: Research, source: string, signal: AbortSignal) {
  const found = await readJson(research, source, signal);
  return {
    title: found.title,
    author: found.author_name,
    thumbnailUrl: found.thumbnail_url,
    durationSeconds: found.duration,
    textSnippet: found.description,
    publishedAt: found.upload_date,
  };
}

async function bilibiliDetails(research: Research, url: string, signal: AbortSignal) {
  const id = /\/video\/(BV\w+)/.exec(url)?.[1];
  const source = `https://api.bilibili.com/x/web-interface/view?bvid=${id}`;
  const { data } = await readJson(research, source, signal);
  if (!isRecord(data)) return undefined;
  const { title, owner, pic, duration, desc, pubdate, stat } = data;
  return {
    title,
    author: isRecord(owner) ? owner.name : undefined,
    thumbnailUrl: textOf(pic).replace(/^http:/, "https:"),
    durationSeconds: duration,
    textSnippet: desc,
    publishedAt: typeof pubdate === "number" ? new Date(pubdate * 1_000).toISOString() : undefined,
    metrics: isRecord(stat) ? { views: stat.view, likes: stat.like } : undefined,
  };
}

async function appleDetails(research: Research, url: string, signal: AbortSignal) {
  const { searchParams, pathname } = parseAddress(url) ?? new URL("https://apple.invalid");
  const id = searchParams.get("i") ?? /\/(?:id)?(\d+)$/.exec(pathname)?.[1];
  if (!id) return undefined;
  const source = `https://itunes.apple.com/lookup?id=${id}`;
  const [found] = recordsIn((await readJson(research, source, signal)).results);
  if (!found) return pageDetails(research, url, signal);
  const milliseconds = found.trackTimeMillis;
  return {
    title: found.trackName ?? found.collectionName,
    author: found.artistName,
    album: found.trackName ? found.collectionName : undefined,
    thumbnailUrl: found.artworkUrl600 ?? found.artworkUrl100,
    durationSeconds:
      typeof milliseconds === "number" ? Math.round(milliseconds / 1_000) : undefined,
    publishedAt: found.releaseDate,
  };
}

/** For platforms that only tell it to readers. */
async function pageDetails({ web, readPage }: Research, url: string, signal: AbortSignal) {
  const { address, type, bytes } = await web.read(url, {
    signal,
    maximumBytes: 4 * 1024 * 1024,
    mayCut: true,
    timeoutMs: 10_000,
    accept: "text/html",
  });
  const page = await readPage({ bytes, type, address }, signal);
  return {
    title: page.title,
    author: page.author,
    thumbnailUrl: page.pictures[0]?.url,
    textSnippet: page.description,
    publishedAt: page.publishedAt,
  };
}

const largestWatchPage = 3 * 1024 * 1024;

/** YouTube tells length, date and views only on the page of a video. Without an answer the rest is as good. */
export async function withWatchFacts(
  { web }: Research,
  video: FoundMedia,
  signal: AbortSignal,
): Promise<FoundMedia> {
  if (video.platform !== "youtube" || video.durationSeconds !== undefined) return video;
  try {
    const { bytes } = await web.read(video.url, {
      signal,
      maximumBytes: largestWatchPage,
      mayCut: true,
      timeoutMs: 8_000,
      accept: "text/html",
    });
    const page = bytes.toString();
    const fact = (name: string) => new RegExp(`"${name}":"([^"]{1,40})"`).exec(page)?.[1];
    const views = fact("viewCount");
    return {
      ...video,
      durationSeconds: secondsOf(fact("lengthSeconds")),
      publishedAt: fact("publishDate") ?? video.publishedAt,
      metrics: Number(views) ? { views: Number(views), likes: undefined } : video.metrics,
    };
  } catch {
    signal.throwIfAborted();
    return video;
  }
}
