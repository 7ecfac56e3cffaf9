import { detectMediaEmbed, type MediaPlatform } from "@zundra/protocol/media-embeds";
import type { FrameFailure, NamedFrame } from "@zundra/shell/desktop-shell";

// Pages show players of other services, and maps, in frames that they name.
const frameName = /^zundra-(media|map)-[\w-]+$/;

type Platform = MediaPlatform;

const youTube = "youtube.com www.youtube.com m.youtube.com music.youtube.com accounts.youtube.com";

/** Where the links of a player may lead, by its service. */
const linkHosts: Readonly<Record<Platform, string>> = {
  youtube: `${youTube} youtu.be`,
  youtube_music: `${youTube} youtu.be`,
  bilibili: "bilibili.com www.bilibili.com m.bilibili.com space.bilibili.com passport.bilibili.com",
  tiktok: "www.tiktok.com tiktok.com m.tiktok.com",
  instagram: "www.instagram.com instagram.com",
  threads: "www.threads.net threads.net www.threads.com threads.com",
  x: "x.com www.x.com twitter.com www.twitter.com",
  spotify: "open.spotify.com accounts.spotify.com",
  apple_music: "music.apple.com",
  apple_podcasts: "podcasts.apple.com",
  soundcloud: "soundcloud.com www.soundcloud.com m.soundcloud.com",
  tidal: "tidal.com listen.tidal.com",
  deezer: "www.deezer.com deezer.com",
  vimeo: "vimeo.com www.vimeo.com",
  ted: "www.ted.com ted.com",
  dailymotion: "www.dailymotion.com dailymotion.com dai.ly",
  facebook: "www.facebook.com facebook.com fb.watch",
  bluesky: "bsky.app",
};

/** Where one signs in to YouTube, or reads why a film doesn't play. */
const signIn = String.raw`accounts\.google\.com/(?:ServiceLogin|InteractiveLogin|AccountChooser|AddSession|signin|v\d+/signin|o/oauth2)(?:[/?#]|$)`;
const help = String.raw`support\.google\.com/youtube(?:music)?(?:[/?#]|$)`;
const youTubeAccount = String.raw`(?:(?:www|m|music|accounts)\.)?youtube\.com/(?:signin|account)(?:[/?#]|$)`;
const mapEmbed = String.raw`/maps/embed(?:[/?#]|$)|[^#]*[?&]output=embed(?:[&#]|$)`;
const maps = String.raw`(?:maps\.google\.com|maps\.app\.goo\.gl)(?=[/?#]|$)|(?:www\.)?google\.com(?=/maps(?:[/?#]|$))`;

/** What those services show in no frame. */
export const embedExits = new RegExp(
  `^https://(?:${signIn}|${help}|${youTubeAccount}|(?:${maps})(?!${mapEmbed}))`,
  "i",
);
const ofYouTubeHelp = new RegExp(`^https://(?:${signIn}|${help})`, "i");
const mapLink = new RegExp(`^https://(?:${maps})`, "i");
const mapFrame = new RegExp(`^https://(?:${maps})(?=${mapEmbed})`, "i");
const tikTokPlayer = /^https:\/\/www\.tiktok\.com\/player\/v1\/\d{10,25}(?:[/?#]|$)/;

/** An address without a login or port in it. */
function plainAddress(text: string): URL | undefined {
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isPlain = url.protocol === "https:" && !url.username && !url.password && !url.port;
  return isPlain ? url : undefined;
}

const platformOf = (address: string): Platform | undefined =>
  tikTokPlayer.test(address) ? "tiktok" : detectMediaEmbed(address)?.platform;

/** The address that a player or map wants to open, for the page that shows it; nothing for any other. */
export function embedLink(frame: NamedFrame, asked: string): string | undefined {
  const kind = frameName.exec(frame.name)?.[1];
  const url = plainAddress(asked);
  if (!kind || !url || !plainAddress(frame.address)) return undefined;
  if (kind === "map") {
    return mapLink.test(frame.address) && mapLink.test(url.href) ? url.href : undefined;
  }
  const platform = platformOf(frame.address);
  if (!platform) return undefined;
  const isYouTube = platform.startsWith("youtube");
  if (isYouTube && ofYouTubeHelp.test(url.href)) return url.href;
  const isPlayer = isYouTube && /^\/embed(?:\/|$)/.test(url.pathname);
  return linkHosts[platform].split(" ").includes(url.host) && !isPlayer ? url.href : undefined;
}

/** What the page hears of a player or map that didn't come: no more than which. */
export function embedFailure({ name, address, code }: FrameFailure) {
  const kind = frameName.exec(name)?.[1];
  const isExpected = kind === "map" ? mapFrame.test(address) : platformOf(address) !== undefined;
  // Where nothing came, the browser's own page is there.
  if (!kind || !(code < 0 || isExpected)) return undefined;
  return { url: `zundra-${kind}:${name}`, errorCode: code };
}
