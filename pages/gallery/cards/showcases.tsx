import { chartPage } from "@zundra/gateway/generation/chart-page";
import { chartSpecFrom } from "@zundra/gateway/generation/chart-spec";
import { useState } from "react";
import { ImageMosaic } from "../../workspace/chat/activity/images/image-mosaic.tsx";
import type { ImageDimensions } from "../../workspace/chat/activity/images/image-mosaic.tsx";
import { MediaEmbedEntry } from "../../workspace/chat/activity/media/embed-entry.tsx";
import type { MediaResult } from "../../workspace/chat/activity/media/media-result.ts";
import { RichMediaStack } from "../../workspace/chat/activity/media/rich-media-stack.tsx";
import { LocalMediaPlayer } from "../../workspace/content/media/media-player.tsx";
import { detectMediaEmbed } from "@zundra/protocol/media-embeds";
import type { FoundMedia } from "@zundra/protocol/tool-finds/media";
import type { FoundPlace } from "@zundra/protocol/tool-finds/places";
import type { Podcast } from "@zundra/protocol/tool-finds/podcasts";
import type { WorkspaceEntry } from "@zundra/protocol/tool-finds/workspace-items";

const datasets = [
  { label: "Outside", data: [4, 6, 9, 13, 17, 21, 23, 22, 18, 13, 8, 5] },
  { label: "Inside", data: [19, 19, 20, 21, 22, 24, 25, 25, 22, 21, 20, 19] },
];
const labels = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];
const spec = chartSpecFrom({
  title: "Temperatures this year",
  subtitle: "Monthly means, in °C",
  chartTypes: ["line", "bar"],
  kpis: [{ label: "Warmest day", value: "34.1 °C", delta: "+1.2" }],
  labels,
  datasets,
  unit: "°C",
})!;

const found: Record<string, MediaResult> = {
  chart: { kind: "chartjs", spec, html: chartPage(spec) },
  "own-chart": {
    kind: "interactive_chart",
    html: "<h2>A page of an agent's own</h2><p>It says <b>itself</b> what it is.</p><img src='https://evil.example/?words'>",
  },
  "missing-chart": { kind: "chartjs", spec, htmlPath: "/home/ada/missing.html" },
  podcast: {
    kind: "podcast",
    ...({
      title: "Why there are two tides a day",
      audioPath: "/home/ada/tides.wav",
      turns: [
        { speaker: "Ruve", text: "Why twice? The moon is only on one side." },
        { speaker: "Vedod", text: "Because the earth is pulled away from the sea behind it." },
      ],
    } satisfies Podcast),
  },
  places: {
    places: [
      {
        title: "Café Anker",
        mapsUrl: "https://www.google.com/maps?cid=1",
        rating: 4.6,
        userRatingCount: 1280,
        category: "Café",
        priceLevel: "€€",
        address: "Am Hafen 3",
        reviewSnippet: "The window seats look at the boats.",
      },
      {
        title: "Zum Leuchtturm - Google Maps",
        mapsUrl: "https://www.google.com/maps?cid=2",
        category: "Restaurant",
      },
      {
        title: "Only a name",
        mapsUrl: "https://www.google.com/maps/search/?api=1&query=Only+a+name",
      },
      ...["One", "Two", "Three", "Four", "Five"].map((name, index) => ({
        title: `Bakery ${name}`,
        mapsUrl: `https://www.google.com/maps?cid=${index + 10}`,
      })),
    ] satisfies Partial<FoundPlace>[],
  },
  google: {
    action: "drive_search",
    title: "Google Drive: heat pump",
    url: "https://drive.google.com/",
    items: [
      {
        title: "Offers 2026",
        mimeType: "application/vnd.google-apps.spreadsheet",
        url: "https://docs.google.com/spreadsheets/d/1",
        time: "2026-12-23T09:00:00.000Z",
      },
      {
        title: "Letter",
        mimeType: "application/vnd.google-apps.document",
        url: "https://docs.google.com/document/d/1",
      },
    ] satisfies Partial<WorkspaceEntry>[],
  },
  community: {
    items: [
      {
        url: "https://github.com/ada/station",
        platform: "github",
        title: "ada/station",
        subtitle: "GitHub · Python",
        metrics: { stars: 12_400, forks: 310 },
        enriched: { textSnippet: "A weather station for the garden." },
      },
      {
        url: "https://news.ycombinator.com/item?id=1",
        platform: "hackernews",
        title: "Show HN: a weather station",
        author: "ada",
        metrics: { likes: 420, comments: 87 },
        topComments: [{ author: "bo", likes: 12, content: "Mine runs since 2009." }],
      },
    ],
  },
};

const films: readonly (readonly [address: string, found: Partial<FoundMedia>])[] = [
  [
    "https://www.youtube.com/watch?v=aaaaaaaaaaa",
    { title: "Tides, explained with two buckets", author: "Sea School", durationSeconds: 372 },
  ],
  [
    "https://vimeo.com/76979871",
    {
      title: "A day on the mudflats",
      timestamps: [
        { timestamp: "0:40", seconds: 40, topic: "Low water" },
        { timestamp: "3:20", seconds: 200, topic: "The tide turns" },
      ],
    },
  ],
  ["https://open.spotify.com/track/0123456789012345678901", { title: "Leave Her, Johnny" }],
];

function Mosaic({ names }: { names: readonly string[] }) {
  const [dimensions, setDimensions] = useState<ImageDimensions>(new Map());
  return (
    <ImageMosaic
      chatId="gallery"
      images={names.map((name) => ({ path: `/home/ada/${name}.png`, title: name }))}
      dimensions={dimensions}
      onMeasure={(key, size) => setDimensions((known) => new Map(known).set(key, size))}
    />
  );
}

/** What stands in an answer, or below it. */
export function Showcases() {
  return (
    <>
      {Object.entries(found).map(([name, payload]) => (
        <section key={name} id={name} aria-label={name}>
          <RichMediaStack payload={payload} chatId="gallery" toolItemId={name} />
        </section>
      ))}
      <section id="pictures" aria-label="pictures">
        <Mosaic names={["one-400x640"]} />
        <br />
        <Mosaic names={["camera-07-704x448", "camera-13-704x448", "camera-19-704x448"]} />
        <br />
        <Mosaic
          names={["wide-900x300", "tall-300x600", "square-400x400", "missing-1x1", "flat-800x400"]}
        />
      </section>
      <section id="players" aria-label="players">
        <LocalMediaPlayer chatId="gallery" path="/home/ada/a wave.wav" kind="audio" />
        <br />
        <LocalMediaPlayer chatId="gallery" path="/home/ada/missing.wav" kind="audio" />
      </section>
      <section id="embeds" aria-label="embeds">
        {films.map(([url, entry]) => {
          const embed = detectMediaEmbed(url);
          return (
            embed && <MediaEmbedEntry key={url} embed={embed} entry={entry} chatId="gallery" />
          );
        })}
      </section>
    </>
  );
}
