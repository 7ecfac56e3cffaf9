import { parseAddress } from "@zundra/protocol/addresses";
import { youTubeEmbed } from "@zundra/protocol/media-embeds";
import type { MediaEmbed, MediaPlatform } from "@zundra/protocol/media-embeds";

const platforms = (...names: MediaPlatform[]): ReadonlySet<MediaPlatform> => new Set(names);

const seekable = platforms("youtube", "youtube_music", "bilibili", "vimeo", "dailymotion");
const heightReporting = platforms("bluesky", "instagram", "threads", "tiktok");

/** Whether a player can begin in the middle. */
export const canSeek = ({ platform }: MediaEmbed): boolean => seekable.has(platform);
/** Whether a player says how high it is. */
export const tellsHeight = ({ platform }: MediaEmbed): boolean => heightReporting.has(platform);
export const isYouTube = ({ platform }: MediaEmbed): boolean =>
  platform === "youtube" || platform === "youtube_music";
/** Films load nothing but a picture until one asks for them. */
export const waitsForClick = (embed: MediaEmbed): boolean =>
  embed.kind === "video" || embed.platform === "youtube_music";

export function safeHttpsUrl(address: string | undefined): string | undefined {
  const url = parseAddress(address);
  const isPlain = url?.protocol === "https:" && !url.username && !url.password && !url.port;
  return isPlain ? url.href : undefined;
}

const stills = "https://i.ytimg.com/vi";

/** Pictures that may stand for a film, the best first. */
export function embedPosters(embed: MediaEmbed, thumbnailUrl?: string): string[] {
  const id = isYouTube(embed)
    ? (youTubeEmbed(embed.url)?.videoId ?? /^youtube:([\w-]{11})$/.exec(embed.key)?.[1])
    : undefined;
  const daily = /^dailymotion:([a-z\d]+)$/i.exec(embed.key)?.[1];
  const posters = id
    ? [
        `${stills}/${id}/maxresdefault.jpg`,
        `${stills}/${id}/sddefault.jpg`,
        thumbnailUrl,
        `${stills}/${id}/hqdefault.jpg`,
      ]
    : [thumbnailUrl, daily && `https://www.dailymotion.com/thumbnail/video/${daily}`];
  return [...new Set(posters.flatMap((poster) => safeHttpsUrl(poster || undefined) ?? []))];
}

function changed(address: string, change: (url: URL) => void): string {
  const url = parseAddress(address);
  if (!url) return address;
  change(url);
  return url.href;
}

/** The address of a player that begins at once. */
export const withAutoplay = ({ platform }: MediaEmbed, address: string): string =>
  changed(address, (url) =>
    url.searchParams.set("autoplay", platform === "facebook" ? "true" : "1"),
  );

const startParameters = new Map<MediaPlatform, string>([
  ["bilibili", "t"],
  ["dailymotion", "startTime"],
]);

/** The address of a player that begins at a moment of its film. */
export function seekUrl({ platform, embedUrl }: MediaEmbed, seconds: number): string {
  return changed(embedUrl, (url) => {
    const start = String(Math.floor(seconds));
    if (platform === "vimeo") url.hash = `t=${start}s`;
    else url.searchParams.set(startParameters.get(platform) ?? "start", start);
    if (platform !== "dailymotion") url.searchParams.set("autoplay", "1");
  });
}

const withParameters = (address: string, parameters: Readonly<Record<string, string>>) =>
  changed(address, (url) => {
    for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  });

const youTubeHosts = new Set([
  "youtube.com",
  "www.youtube.com",
  "m.youtube.com",
  "music.youtube.com",
  "accounts.youtube.com",
]);
const playerHosts = new Set([...youTubeHosts, "youtube-nocookie.com", "www.youtube-nocookie.com"]);

/** Whether an address leads back to the player alone, and not to the film's page. */
function isBare(target: string): boolean {
  if (target === "" || target === "/" || target.startsWith("/embed")) return true;
  const url = parseAddress(target);
  const isHome = url?.pathname === "/" || url?.pathname.startsWith("/embed");
  return url !== undefined && playerHosts.has(url.hostname) && Boolean(isHome);
}

const isYouTubeSignIn = (url: URL | undefined) =>
  url !== undefined && youTubeHosts.has(url.hostname) && url.pathname.startsWith("/signin");

/** A sign-in that a player asks for, so that it ends on the page of its film. */
export function youTubeSignInUrl(address: string, pageUrl: string): string {
  const url = parseAddress(address);
  const page = parseAddress(pageUrl);
  if (url?.protocol !== "https:" || page?.protocol !== "https:") return address;
  if (isYouTubeSignIn(url)) {
    const isOpen = isBare(url.searchParams.get("next") ?? "");
    return isOpen ? withParameters(address, { next: pageUrl }) : address;
  }
  if (url.hostname !== "accounts.google.com") return address;

  const back = withParameters(`${page.origin}/signin`, {
    action_handle_signin: "true",
    app: "desktop",
    next: pageUrl,
  });
  const target = url.searchParams.get("continue");
  if (target === null) {
    const wanted = { service: "youtube", passive: "true", continue: back };
    return withParameters(address, { ...wanted, ...Object.fromEntries(url.searchParams) });
  }
  if (isYouTubeSignIn(parseAddress(target))) {
    return withParameters(address, { continue: youTubeSignInUrl(target, pageUrl) });
  }
  return isBare(target) ? withParameters(address, { continue: back }) : address;
}

const two = (number: number) => String(number).padStart(2, "0");

/** "3:20" of a clock's text or of seconds; "" for anything else. */
export function normalizeMediaClock(value: unknown): string {
  if (typeof value === "string") {
    const text = value.trim();
    return /^\d{1,2}(?::\d{2}){1,2}$/.test(text) ? text : "";
  }
  if (typeof value !== "number" || !Number.isFinite(value) || value <= 0) return "";
  const total = Math.floor(value);
  const [hours, minutes] = [Math.floor(total / 3600), Math.floor(total / 60) % 60];
  return hours > 0
    ? `${hours}:${two(minutes)}:${two(total % 60)}`
    : `${minutes}:${two(total % 60)}`;
}
