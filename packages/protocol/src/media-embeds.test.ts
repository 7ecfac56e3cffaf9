import { expect, it } from "vitest";
import {
  detectMediaEmbed,
  parseTimeOffset,
  safeMediaUrl,
  soundCloudApiEmbed,
  youTubeEmbed,
} from "./media-embeds.ts";

const spotifyId = "4uLU6hMCjMI75M1A2tKUQC";
const did = `did:plc:${"a2".repeat(12)}`;
const player = "https://www.youtube-nocookie.com/embed";

/** Address, key, player, and the page where it is another one. */
it.each([
  [
    "http://www.youtube.com/watch?v=dQw4w9WgXcQ&t=1m30s",
    "youtube:dQw4w9WgXcQ",
    `${player}/dQw4w9WgXcQ?rel=0&playsinline=1&start=90`,
    "https://www.youtube.com/watch?v=dQw4w9WgXcQ&t=1m30s",
  ],
  [
    "https://youtube.com/embed/dQw4w9WgXcQ?start=90",
    "youtube:dQw4w9WgXcQ",
    `${player}/dQw4w9WgXcQ?rel=0&playsinline=1&start=90`,
    "https://www.youtube.com/watch?v=dQw4w9WgXcQ&t=90",
  ],
  [
    "https://www.youtube.com/embed/videoseries?list=PL12345678",
    "youtube:playlist:PL12345678",
    `${player}/videoseries?list=PL12345678&rel=0&playsinline=1`,
    "https://www.youtube.com/playlist?list=PL12345678",
  ],
  [
    `https://open.spotify.com/intl-de/track/${spotifyId}`,
    `spotify:track:${spotifyId}`,
    `https://open.spotify.com/embed/track/${spotifyId}?utm_source=generator`,
  ],
  [
    "https://embed.podcasts.apple.com/us/podcast/show/id123?i=456",
    "apple_podcasts:episode:456",
    "https://embed.podcasts.apple.com/us/podcast/show/id123?i=456",
    "https://podcasts.apple.com/us/podcast/show/id123?i=456",
  ],
  [
    "https://player.bilibili.com/player.html?aid=12&cid=3&page=2&t=5",
    "bilibili:aid:12:cid:3",
    "https://player.bilibili.com/player.html?aid=12&p=2&cid=3&t=5&autoplay=0&poster=1&danmaku=0",
    "https://www.bilibili.com/video/av12?p=2&t=5",
  ],
  [
    "https://m.bilibili.com/video/bv1xx411c7mD/",
    "bilibili:bvid:BV1xx411c7mD:1",
    "https://player.bilibili.com/player.html?bvid=BV1xx411c7mD&autoplay=0&poster=1&danmaku=0",
  ],
  [
    "https://www.tiktok.com/@a.b/video/7012345678901234567",
    "tiktok:7012345678901234567",
    "https://www.tiktok.com/player/v1/7012345678901234567?music_info=1&description=1",
  ],
  [
    "https://www.instagram.com/someone/reels/Abc-1/embed",
    "instagram:Abc-1",
    "https://www.instagram.com/reel/Abc-1/embed/captioned/?cr=1",
    "https://www.instagram.com/reel/Abc-1/",
  ],
  [
    "https://www.threads.net/@someone/post/Abc",
    "threads:Abc",
    "https://www.threads.com/@someone/post/Abc/embed/",
  ],
  [
    "https://platform.twitter.com/embed/Tweet.html?id=20",
    "x:20",
    "https://platform.twitter.com/embed/Tweet.html?id=20&dnt=true",
    "https://x.com/i/status/20",
  ],
  [
    "https://twitter.com/jack/statuses/20/photo/1",
    "x:20",
    "https://platform.twitter.com/embed/Tweet.html?id=20&dnt=true",
  ],
  [
    "https://w.soundcloud.com/player/?url=https%3A//soundcloud.com/a/b",
    "soundcloud:https://soundcloud.com/a/b",
    "https://w.soundcloud.com/player/?url=https%3A%2F%2Fsoundcloud.com%2Fa%2Fb&auto_play=false&visual=false",
    "https://soundcloud.com/a/b",
  ],
  [
    "https://tidal.com/browse/album/1/track/2/u",
    "tidal:track:2",
    "https://embed.tidal.com/tracks/2",
    "https://tidal.com/track/2",
  ],
  [
    "https://www.deezer.com/de/track/3",
    "deezer:track:3",
    "https://widget.deezer.com/widget/auto/track/3",
    "https://www.deezer.com/track/3",
  ],
  [
    "https://vimeo.com/channels/staff/76979871/abcdef12#t=1m",
    "vimeo:76979871",
    "https://player.vimeo.com/video/76979871?h=abcdef12&dnt=1#t=60s",
    "https://vimeo.com/76979871/abcdef12#t=60s",
  ],
  ["https://www.ted.com/talks/a_talk", "ted:a_talk", "https://embed.ted.com/talks/a_talk"],
  [
    "https://geo.dailymotion.com/player/x1.html?video=x8abc",
    "dailymotion:x8abc",
    "https://geo.dailymotion.com/player/x1.html?video=x8abc",
    "https://www.dailymotion.com/video/x8abc",
  ],
  [
    "https://m.facebook.com/someone/videos/12",
    "facebook:video:12",
    "https://www.facebook.com/plugins/video.php?href=https%3A%2F%2Fwww.facebook.com%2Fsomeone%2Fvideos%2F12%2F",
    "https://www.facebook.com/someone/videos/12/",
  ],
  [
    `https://embed.bsky.app/embed/${did}/app.bsky.feed.post/3k`,
    `bluesky:${did}:3k`,
    `https://embed.bsky.app/embed/${did}/app.bsky.feed.post/3k`,
    `https://bsky.app/profile/${did}/post/3k`,
  ],
])("%s", (address, key, embedUrl, url = address) => {
  expect(detectMediaEmbed(address)).toMatchObject({ key, embedUrl, url });
});

it.each([
  ["https://music.youtube.com/watch?v=dQw4w9WgXcQ", { platform: "youtube_music", kind: "audio" }],
  [
    "https://www.youtube.com/shorts/dQw4w9WgXcQ",
    { platformLabel: "YouTube Shorts", aspectRatio: "9:16" },
  ],
  [`https://open.spotify.com/album/${spotifyId}`, { height: 352 }],
  ["https://soundcloud.com/a/sets/b", { height: 300 }],
])("%s has a shape of its own", (address, expected) => {
  expect(detectMediaEmbed(address)).toMatchObject(expected);
});

it.each([
  "https://www.youtube.com:8443/watch?v=dQw4w9WgXcQ",
  "https://me@www.youtube.com/watch?v=dQw4w9WgXcQ",
  "ftp://www.youtube.com/watch?v=dQw4w9WgXcQ",
  "https://www.youtube.com/watch?v=short",
  "https://www.youtube.com.example.com/watch?v=dQw4w9WgXcQ",
  `https://open.spotify.com/track/${spotifyId.slice(1)}`,
  "https://podcasts.apple.com/us/album/a/123",
  "https://soundcloud.com/a/likes",
  "https://www.dailymotion.com/video/x8abc",
  "https://www.facebook.com/plugins/video.php?href=https://www.facebook.com/a/posts/1",
  "https://www.facebook.com/plugins/post.php?href=https://x.com/a/status/1",
  "https://bsky.app/profile/someone.bsky.social/post/3k",
  "https://constructor/watch?v=dQw4w9WgXcQ",
  "not an address",
])("%s has no player", (address) => {
  expect(detectMediaEmbed(address)).toBeNull();
});

it("reads YouTube addresses alone as videos of YouTube", () => {
  expect(youTubeEmbed("https://youtu.be/dQw4w9WgXcQ")?.videoId).toBe("dQw4w9WgXcQ");
  expect(youTubeEmbed("https://constructor/watch?v=dQw4w9WgXcQ")).toBeNull();
});

it("asks for the same page over https", () => {
  expect(safeMediaUrl("http://example.com/a?b#c")?.href).toBe("https://example.com/a?b#c");
});

it.each([
  ["90", 90],
  ["1h2m", 3720],
  ["0", undefined],
  ["", undefined],
  ["1m1h", undefined],
  ["9".repeat(20), undefined],
])("the offset %j is %s seconds", (text, seconds) => {
  expect(parseTimeOffset(text)).toBe(seconds);
});

it("plays a SoundCloud page by its number, a list only for a list", () => {
  const api = soundCloudApiEmbed("https://soundcloud.com/a/b", "tracks/12");
  expect(new URL(api?.embedUrl ?? "").searchParams.get("url")).toBe(
    "https://api.soundcloud.com/tracks/12",
  );
  expect(soundCloudApiEmbed("https://soundcloud.com/a/b", "playlists/12")).toBeNull();
  expect(soundCloudApiEmbed("https://soundcloud.com/a/b", "tracks/../12")).toBeNull();
});
