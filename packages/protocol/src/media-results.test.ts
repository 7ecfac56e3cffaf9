import { expect, it } from "vitest";
import {
  dedupeImages,
  dedupeMediaResults,
  imageUrlKey,
  isSameImage,
  mediaKindForPath,
  mergeMediaResult,
} from "./media-results.ts";

it.each([
  ["/a/b.MP3", "audio"],
  ["/a/gemini-audio-1.webm", "audio"],
  ["/gemini-audio-1/b.webm", "video"],
  ["/a/mp4", null],
])("%s needs a player for %s", (path, kind) => {
  expect(mediaKindForPath(path)).toBe(kind);
});

it.each([
  ["https://a.example/p.jpg?w=200&id=1#x", "https://a.example/p.jpg?id=1"],
  ["https://i1.wp.com/a.example/p.jpg?resize=1&id=1", "https://a.example/p.jpg?id=1"],
  ["https://a.example/p?b=2&a=1", "https://a.example/p?a=1&b=2"],
  ["file:///private/var/a%20b.png", "/var/a b.png"],
  ["/private/var/a.png", "/var/a.png"],
  ["file:///C:/pics/shot%20%231.png", String.raw`C:\pics\shot #1.png`],
])("%s and %s are one picture", (a, b) => {
  expect(imageUrlKey(a)).toBe(imageUrlKey(b));
});

const looks = (hash: string, colors = 0, aspect = 1.5) => ({
  visualFingerprint: { hash: hash.padEnd(64, "0"), colors: Array(48).fill(colors), aspect },
});

it.each([
  ["equal files", { sha256: "a", ...looks("f") }, { sha256: "a", ...looks("0") }, true],
  ["8 bits apart", looks("ff"), looks("00"), true],
  ["9 bits apart", looks("ff1"), looks("000"), false],
  ["in other colours", looks("", 0), looks("", 6), false],
  ["of another shape", looks("", 0, 1.5), looks("", 0, 1.6), false],
  [
    "in files of other names",
    { path: String.raw`C:\pics\shot #1.png` },
    { path: String.raw`C:\pics\shot #2.png` },
    false,
  ],
  ["without anything in common", { sha256: "a" }, { path: "a" }, false],
])("tells whether pictures %s are the same", (_name, a, b, expected) => {
  expect(isSameImage(a, b)).toBe(expected);
});

it("keeps images that were not seen yet, each once", () => {
  const [a, b, c] = ["a", "b", "c"].map((sha256) => ({ sha256 }));
  expect(dedupeImages([a, b, c, { ...b }] as { sha256: string }[], [{ sha256: "a" }])).toEqual([
    b,
    c,
  ]);
});

it("lets lists grow and keeps what a later result doesn't know", () => {
  const merged = mergeMediaResult(
    {
      requestId: "1",
      text: "old",
      sources: [
        { url: "a", title: "A" },
        { source: "/f", coverage: { startSeconds: 0 } },
      ],
      tasks: [1],
    },
    {
      requestId: undefined,
      text: "",
      sources: [
        { url: "a", title: "", rank: 1 },
        { source: "/f", seen: true },
        { source: "x" },
        { source: "x" },
      ],
      tasks: [2],
    },
  );
  expect(merged).toEqual({
    requestId: "1",
    text: "old",
    sources: [
      { url: "a", title: "A", rank: 1 },
      { source: "/f", coverage: { startSeconds: 0 }, seen: true },
      { source: "x" },
      { source: "x" },
    ],
    tasks: [2],
  });
});

const video = (url: string) => ({ url });

it("shows what several searches of a turn found once", () => {
  const results = dedupeMediaResults([
    {
      id: "1",
      tool: "search_video",
      mediaResult: { videos: [video("https://youtu.be/dQw4w9WgXcQ")] },
    },
    {
      id: "2",
      tool: "mcp__zundra_tools__search_video",
      mediaResult: {
        videos: [
          video("https://music.youtube.com/watch?v=dQw4w9WgXcQ"),
          video("https://a.example/v"),
        ],
        otherVideos: [video("https://a.example/v")],
      },
    },
    {
      id: "3",
      tool: "search_images",
      mediaResult: {
        batchResults: [
          { id: "x", images: [{ sha256: "a" }], otherImages: [{ sha256: "b" }] },
          { id: "y", images: [{ sha256: "a" }, { sha256: "b" }] },
        ],
      },
      result: { structuredContent: { imageCounts: {}, batchResults: [{ id: "x" }, { id: "y" }] } },
    },
    { id: "4", tool: "web_search", mediaResult: { images: [{ sha256: "c" }] } },
  ]);
  expect(Object.fromEntries(results)).toEqual({
    "1": { videos: [video("https://youtu.be/dQw4w9WgXcQ")], repeatedCount: 0 },
    "2": { videos: [video("https://a.example/v")], otherVideos: [], repeatedCount: 2 },
    "3:x": { id: "x", images: [{ sha256: "a" }], otherImages: [], repeatedCount: 1 },
    "3:y": { id: "y", images: [{ sha256: "b" }], repeatedCount: 1 },
  });
});
