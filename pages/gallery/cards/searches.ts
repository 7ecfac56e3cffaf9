import type { LookedAt } from "@zundra/protocol/tool-finds/looked-at";
import type { ReadPage } from "@zundra/protocol/tool-finds/pages";
import type { CardItem } from "../../workspace/chat/activity/card-call.ts";

const search = (
  tool: string,
  args: Record<string, unknown>,
  mediaResult: Record<string, unknown> | undefined,
  more: Partial<CardItem> = {},
): CardItem => ({
  id: `${tool}-${JSON.stringify([args, more.status]).length}-${String(more.status)}`,
  type: "mcpToolCall",
  server: "zundra_tools",
  name: tool,
  status: "completed",
  arguments: args,
  mediaResult: mediaResult && { tool, ...mediaResult },
  ...more,
});

const picture = (name: string, size: string, more: Record<string, unknown> = {}) => {
  const [width, height] = size.split("x").map(Number);
  return {
    path: `/home/ada/found/${name}-${size}.png`,
    title: name,
    domain: "example.org",
    sourceUrl: `https://example.org/${name}`,
    width,
    height,
    ...more,
  };
};

const pages = ["tides", "moon", "sea", "earth", "waves", "sand", "wind", "salt"].map((name) => ({
  title: `All about ${name}`,
  url: `https://${name}.example.org/page`,
}));

/** Searches and what was read, as our own tools tell of them. */
export const searches: Record<string, readonly CardItem[]> = {
  searches: [
    search(
      "web_search",
      { query: "why are there two tides a day" },
      {
        source: "gemini",
        billing: "Google API",
        text: "The moon pulls at the near side **and** leaves the far side behind [1, 2].\n\n- Two bulges\n- One turn a day",
        sources: [
          ...pages,
          {
            title: "ELI5: why are there two tides?",
            url: "https://reddit.com/r/explainlikeimfive/1",
            platform: "reddit",
            author: "ada",
            snippet: "Think of the sea as a rubber band around a ball that somebody pulls at.",
            metrics: { subreddit: "r/explainlikeimfive", likes: 1234, comments: 87 },
            topComments: [
              { author: "bo", likes: 56, content: "Now do spring tides &amp; neap tides." },
            ],
          },
        ],
      },
    ),
    search(
      "web_search",
      { queries: ["tides", "moon"] },
      { progress: { stage: "reading-sources", candidateCount: 12 } },
      { status: "inProgress" },
    ),
    search("web_search", { query: "a word that nobody wrote" }, { text: "", sources: [] }),
    search(
      "web_search",
      { query: "tides today" },
      { error: { code: "search-timeout" } },
      { status: "failed", error: "timeout" },
    ),
    search(
      "search_places",
      { query: "cafés at the harbour" },
      {
        text: "Three cafés open early.",
        places: [
          {
            name: "Café Anker",
            mapsUrl: "https://www.google.com/maps?cid=1",
            rating: 4.6,
            userRatingCount: 1280,
          },
          { name: "Zum Leuchtturm - Google Maps", mapsUrl: "https://www.google.com/maps?cid=2" },
        ],
        usedTools: ["google_maps"],
      },
    ),
  ],
  media: [
    search(
      "search_video",
      { query: "how tides work" },
      {
        source: "gemini",
        retrieval: { ranking: "relevance" },
        videos: [
          {
            url: "https://www.youtube.com/watch?v=aaaaaaaaaaa",
            title: "Tides, explained with two buckets",
            author: "Sea School",
            durationSeconds: 372,
            publishedAt: "2026-03-02",
            metrics: { views: 1_240_000 },
            thumbnailUrl: "/home/ada/found/film-480x270.png",
          },
          {
            url: "https://vimeo.com/1",
            title: "A day on the mudflats",
            author: "Wadden",
            durationText: "12:04",
          },
        ],
        otherVideos: [
          {
            title: "Surfing for beginners",
            url: "https://vimeo.com/2",
            assessment: { explanation: "Is about waves." },
          },
        ],
        analysisStatus: "completed",
        analysisSummary: "Both films show the **same** tide.",
      },
    ),
    search(
      "search_audio",
      { query: "sea shanties", platform: "spotify" },
      {
        tracks: [
          {
            url: "https://open.spotify.com/track/0123456789012345678901",
            title: "Leave Her, Johnny",
            artist: "The Crew",
            album: "Harbour",
            durationSeconds: 201,
            thumbnailUrl: "/home/ada/found/cover-300x300.png",
          },
          {
            url: "https://www.xiaoyuzhoufm.com/episode/1",
            title: "海边的故事",
            platform: "xiaoyuzhou",
          },
        ],
      },
    ),
    search("search_video", { query: "nothing" }, { videos: [], emptyReason: "no-matching-videos" }),
    search(
      "search_images",
      { query: "lighthouse at dusk" },
      {
        source: "gemini",
        images: [
          picture("lighthouse", "640x400"),
          picture("harbour", "400x600"),
          picture("storm", "800x450"),
          picture("A very long name for a picture of gulls over the evening sea", "500x500"),
        ],
        otherImages: [
          picture("buoy", "640x400", {
            assessment: { reasons: ["low-relevance"], explanation: "Shows a buoy" },
          }),
        ],
        retrieval: {
          candidates: 31,
          downloaded: 18,
          unavailable: 4,
          duplicates: 2,
          duplicateUrls: 1,
          duplicateFiles: 1,
        },
      },
    ),
  ],
  reading: [
    search(
      "read_url",
      { urls: ["https://example.org/tides"] },
      {
        items: pages.slice(0, 6).map(({ url, title }, index) => ({
          url,
          title,
          retrievalStatus: ["read", "partial", "blocked", "context-only", "read", "not-found"][
            index
          ],
          ...(index === 0 && { content: "Tides are the **rise and fall** of the sea." }),
        })) satisfies Partial<Record<keyof ReadPage, unknown>>[],
        focus: "How often they come",
      },
    ),
    search(
      "read_url",
      { urls: ["https://example.org/tides", "https://example.com/moon"] },
      undefined,
      { status: "inProgress" },
    ),
    search(
      "inspect_video",
      { url: "https://www.youtube.com/watch?v=aaaaaaaaaaa" },
      {
        items: [
          {
            source: "https://www.youtube.com/watch?v=aaaaaaaaaaa",
            title: "Tides, explained",
            coverage: { startSeconds: 30, endSeconds: 95, range: undefined },
            thumbnailUrl: "/home/ada/found/film-480x270.png",
          },
        ] satisfies Partial<LookedAt>[],
        text: "At 0:45 the second bucket is *lifted*.",
      },
    ),
    search(
      "read_document",
      { paths: ["/home/ada/offers.xlsx", "/home/ada/letter.pdf"] },
      {
        items: [
          {
            source: "/home/ada/offers.xlsx",
            coverage: { startSeconds: undefined, endSeconds: undefined, range: "B2:D9" },
          },
          {
            source: "/home/ada/letter.pdf",
            error: { code: "media-unreadable", message: "This file is protected by a password." },
          },
        ] satisfies Partial<LookedAt>[],
        text: "The second offer is cheaper by 1,200 €.",
        partialFailure: true,
      },
    ),
  ],
};
