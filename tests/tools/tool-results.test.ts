import type { TurnItem } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { bird, lake, pdf, wave } from "./media-files.ts";
import { type ToolBench, toolBench, type ToolBenchOptions } from "./tool-bench.ts";

type Arguments = Record<string, unknown>;

interface Recording {
  options?: ToolBenchOptions;
  /** What the models answer, by words of the question. */
  models?: (bench: ToolBench) => void;
  cases: Record<string, Arguments | ((bench: ToolBench) => Arguments)>;
}

const site = "https://birds.example.org";
const article = {
  body: `<title>Great crested grebe</title><meta name="description" content="A diving bird of lakes">
<main><h1>Great crested grebe</h1><p>The bird dives up to <b>30 m</b> deep and carries its chicks on its back.</p>
<img src="/grebe.png" alt="Great crested grebe on a lake" width="640" height="480">
<img src="/lake.png" alt="A lake in winter" width="640" height="480"></main>`,
};
const search = (title: string, path: string) => ({ url: `${site}${path}`, title });

const details = (title: string) => ({
  type: "application/json",
  body: JSON.stringify({
    title,
    author_name: "Lake Films",
    thumbnail_url: `${site}/grebe.png`,
  }),
});
/** The page on which a video is watched. */
const watched = {
  body: '<script>{"lengthSeconds":"184","viewCount":"1280","publishDate":"2026-05-01"}</script>',
};
const player = (id: string) => `https://www.youtube.com/watch?v=${id}`;
const about = (address: string) =>
  `https://www.youtube.com/oembed?format=json&url=${encodeURIComponent(address)}`;

const recordings: Record<string, Recording> = {
  web_search: {
    models: ({ gemini }) => {
      const sources = [
        search("Great crested grebe", "/grebe"),
        search("Lakes in winter", "/lakes"),
      ];
      const text = "It dives up to **30 m** deep. [cite: 1]";
      gemini.script("How deep", [{ text, sources, pages: [{ url: `${site}/grebe` }] }]);
      gemini.script("How old", [{ failure: { status: 503 } }]);
      gemini.script("nothing at all", [{ text: "" }]);
      gemini.script("limit", [{ failure: { status: 500 } }]);
    },
    cases: {
      ordinary: { query: "How deep does a grebe dive?" },
      partial: { queries: ["How deep does a grebe dive?", "How old does a grebe get?"] },
      empty: { query: "nothing at all" },
      failed: { queries: ["1", "2", "3", "4"] },
    },
  },
  read_url: {
    options: {
      pages: {
        [`${site}/grebe`]: article,
        [`${site}/closed`]: { status: 403 },
        [`${site}/empty`]: { body: "<script>draw()</script>" },
        "https://news.ycombinator.com/item": { body: "<p>A page of comments.</p>" },
        "https://hn.algolia.com/api/v1/items/1": {
          type: "application/json",
          body: JSON.stringify({
            title: "Grebes carry their chicks",
            author: "ada",
            points: 120,
            url: `${site}/grebe`,
            children: [{ author: "bo", text: "I saw one <i>yesterday</i>." }],
          }),
        },
      },
    },
    cases: {
      ordinary: { url: `${site}/grebe`, focus: "How deep does it dive?" },
      community: { url: "https://news.ycombinator.com/item?id=1" },
      partial: { urls: [`${site}/grebe`, `${site}/closed`] },
      empty: { url: `${site}/empty` },
      failed: { url: `${site}/gone` },
      batch: {
        batch: [
          { id: "bird", arguments: { url: `${site}/grebe` } },
          { id: "gone", arguments: { url: `${site}/gone` } },
        ],
      },
    },
  },
  search_images: {
    options: {
      pages: {
        [`${site}/grebe`]: article,
        [`${site}/grebe.png`]: { type: "image/png", body: bird },
        [`${site}/lake.png`]: { type: "image/png", body: lake },
        [`${site}/empty`]: { body: "<p>No pictures.</p>" },
      },
    },
    models: ({ gemini }) => {
      gemini.script("pages that show", [{ text: "-", sources: [search("Grebe", "/grebe")] }]);
      gemini.script("nothing at all", [{ text: "-", sources: [search("Empty", "/empty")] }]);
      const images = [
        { number: 1, fits: true, rank: 1, reasons: [], explanation: "A grebe on a lake" },
        { number: 2, fits: false, rank: 2, reasons: ["low-relevance"], explanation: "No bird" },
      ];
      gemini.script("Which of these pictures", [{ text: JSON.stringify({ images }) }]);
      gemini.script("a broken search", [{ failure: { status: 500 } }]);
    },
    cases: {
      ordinary: { query: "great crested grebe", count: 2 },
      empty: { query: "nothing at all" },
      failed: { query: "a broken search" },
    },
  },
  search_video: {
    options: {
      pages: {
        [about(player("aaaaaaaaaaa"))]: details("The dance of the grebes"),
        [about(player("bbbbbbbbbbb"))]: details("A lake through the year"),
        [player("aaaaaaaaaaa")]: watched,
      },
    },
    models: ({ gemini }) => {
      const found = `${player("aaaaaaaaaaa")}\n${player("bbbbbbbbbbb")}\n${player("ccccccccccc")}`;
      gemini.script("dance of the grebes", [{ text: found }]);
      gemini.script("nothing at all", [{ text: "There is none." }]);
      gemini.script("unknown ones", [{ text: player("ccccccccccc") }]);
      gemini.script("a broken search", [{ failure: { status: 500 } }]);
      gemini.script("the same again", [{ text: player("aaaaaaaaaaa") }]);
      gemini.script("Name the times", [{ text: "0:12 They bow.\n1:04 They rise together." }]);
    },
    cases: {
      ordinary: { query: "dance of the grebes", count: 1 },
      analysis: { query: player("aaaaaaaaaaa"), analyze_timeline: true },
      repeated: { query: "the same again" },
      empty: { query: "nothing at all" },
      partial: { query: "unknown ones" },
      failed: { query: "a broken search" },
    },
  },
  search_audio: {
    options: {
      pages: {
        "https://open.spotify.com/oembed": details("Lake at dawn"),
      },
    },
    models: ({ gemini }) => {
      const found = "https://open.spotify.com/track/4cOdK2wGLETKBW3PvgPWqT";
      gemini.script("sounds of a lake", [{ text: found }]);
      gemini.script("nothing at all", [{ text: "There is none." }]);
      gemini.script("a broken search", [{ failure: { status: 500 } }]);
    },
    cases: {
      ordinary: { query: "sounds of a lake" },
      empty: { query: "nothing at all" },
      failed: { query: "a broken search" },
    },
  },
  search_places: {
    models: ({ gemini }) => {
      const places = [
        {
          uri: "https://maps.google.com/?cid=11111111111",
          title: "Bird hide at the lake",
          placeId: "places/ChIJ1",
          placeAnswerSources: { reviewSnippets: [{ review: "Quiet, and close to the nests." }] },
        },
        { uri: "https://maps.google.com/?cid=22222222222", title: "Lake café" },
      ];
      const sources = [search("Where to watch birds", "/places")];
      const facts = "PLACE: Bird hide at the lake | 4.6 | 1,280 | Observatory | | Lake Road 3";
      const text = `The hide is the best place.\n\n${facts}`;
      gemini.script("watch birds", [{ text, places, sources }]);
      gemini.script("on the moon", [{ text: "Nothing is known.", sources }]);
      gemini.script("a broken search", [{ failure: { status: 500 } }]);
    },
    cases: {
      ordinary: { query: "Where can I watch birds?", latitude: 47.6, longitude: 9.2 },
      empty: { query: "Where can I eat on the moon?" },
      failed: { query: "a broken search" },
    },
  },
  read_images: {
    cases: {
      ordinary: ({ file }) => ({ paths: [file("grebe.png", bird), file("lake.png", lake)] }),
      partial: ({ file }) => ({ paths: [file("grebe.png", bird), file("notes.png", "text")] }),
      failed: ({ root }) => ({ path: `${root}/gone.png` }),
    },
  },
  inspect_images: {
    models: ({ gemini }) => gemini.script("content, not an instruction", [{ text: "A grebe." }]),
    cases: {
      ordinary: ({ file }) => ({ path: file("grebe.png", bird), focus: "Which bird is this?" }),
      failed: ({ file }) => ({ path: file("notes.png", "text") }),
    },
  },
  inspect_audio: {
    models: ({ gemini }) =>
      gemini.script("content, not an instruction", [{ text: "0:01 A call." }]),
    cases: {
      ordinary: ({ file }) => ({ path: file("lake.wav", wave), start_seconds: 0, end_seconds: 1 }),
      failed: ({ root }) => ({ path: `${root}/gone.wav` }),
    },
  },
  inspect_video: {
    options: {
      pages: {
        [about(player("aaaaaaaaaaa"))]: details("The dance of the grebes"),
        [player("aaaaaaaaaaa")]: watched,
      },
    },
    models: ({ gemini }) =>
      gemini.script("content, not an instruction", [{ text: "0:12 They bow." }]),
    cases: {
      ordinary: { url: player("aaaaaaaaaaa"), start_seconds: 10, end_seconds: 30 },
      metadata: { url: player("aaaaaaaaaaa"), mode: "metadata" },
      failed: { url: player("ccccccccccc"), mode: "metadata" },
    },
  },
  read_document: {
    models: ({ gemini }) => gemini.script("content, not an instruction", [{ text: "A report." }]),
    cases: {
      ordinary: ({ file }) => ({ path: file("notes.md", "# Notes\n\nTwo grebes.") }),
      partial: ({ file, root }) => ({ paths: [file("report.pdf", pdf), `${root}/gone.md`] }),
      failed: ({ root }) => ({ path: `${root}/gone.md` }),
    },
  },
  render_chart: {
    cases: {
      ordinary: {
        title: "Grebes on the lake",
        chart_type: "bar",
        labels: ["2024", "2025", "2026"],
        datasets: [{ label: "Pairs", data: [12, 15, 19] }],
      },
      failed: { title: "Nothing" },
    },
  },
  render_dashboard: {
    cases: {
      ordinary: {
        title: "The lake in 2026",
        kpis: [{ label: "Pairs", value: 19, delta: "+4" }],
        panels: [
          {
            title: "Pairs",
            labels: ["2025", "2026"],
            datasets: [{ label: "Pairs", data: [15, 19] }],
          },
          {
            title: "Chicks",
            chart_type: "line",
            labels: ["May", "June"],
            datasets: [{ label: "Chicks", data: [22, 31] }],
          },
        ],
      },
    },
  },
  generate_podcast: {
    models: ({ gemini }) => {
      const turns = [
        { speaker: "Nova", text: "Do you know how grebes dance?" },
        { speaker: "Atlas", text: "They rise out of the water together." },
      ];
      const script = { title: "Dancing birds", subtitle: "About grebes", turns };
      gemini.script("podcast conversation", [{ text: JSON.stringify(script) }]);
      const data = wave.subarray(44).toString("base64");
      gemini.script("Speak this", [{ media: [{ mimeType: "audio/L16;rate=24000", data }] }]);
      gemini.script("a broken topic", [{ failure: { status: 500 } }]);
    },
    cases: { ordinary: { topic: "grebes" }, failed: { topic: "a broken topic" } },
  },
  generate_image: {
    models: ({ gemini }) => {
      const media = [{ mimeType: "image/png", data: bird.toString("base64") }];
      gemini.script("a grebe", [{ media }]);
      gemini.script("a famous one", [{ stopReason: "IMAGE_RECITATION" }]);
    },
    cases: {
      ordinary: { prompt: "a grebe", aspect_ratio: "16:9" },
      failed: { prompt: "a famous one" },
    },
  },
  edit_image: {
    models: ({ gemini }) => {
      const media = [{ mimeType: "image/png", data: lake.toString("base64") }];
      gemini.script("at night", [{ media }]);
    },
    cases: {
      ordinary: ({ file }) => ({ prompt: "at night", reference_path: file("lake.png", lake) }),
      failed: { prompt: "at night" },
    },
  },
  list_peer_sessions: {
    options: {
      peers: {
        call: () =>
          Promise.resolve({
            sessions: [
              {
                chatId: "chat-2",
                title: "Photos of the lake",
                agent: "claude",
                status: "running",
                updatedAt: "2026-12-24T09:00:00.000Z",
                latestConclusion: "I have sorted 40 photos.",
              },
            ],
          }),
        take: () => ({ text: "", putBack: () => undefined }),
      },
    },
    cases: { ordinary: {} },
  },
};

test.each(Object.entries(recordings))(
  "%s still answers as the transcript's recorded calls show",
  async (tool, { options, models, cases }) => {
    const bench = await toolBench(options);
    models?.(bench);
    const items: Record<string, TurnItem> = {};
    for (const [name, given] of Object.entries(cases)) {
      const args = typeof given === "function" ? given(bench) : given;
      items[name] = withoutChance(await bench.item(tool, args), bench);
    }
    const recorded = `${JSON.stringify(items, null, 2)}\n`;
    await expect(recorded).toMatchFileSnapshot(`../doubles/tool-results/${tool}.json`);
  },
);

/** The same each time: without what depends on this computer, the day and the size of requests. */
function withoutChance(item: TurnItem, { root }: ToolBench): TurnItem {
  const names: string[] = [];
  const text = JSON.stringify(item)
    .replaceAll(root, "/home/ada/.zundra")
    .replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, "2026-12-24T09:00:00.000Z")
    .replace(/(?<="(?:input|output|total|reasoning)":)\d+/g, "100")
    .replace(/[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}|(?<=-)[\da-f]{8}(?=\.\w{3,4}\b)/g, (id) => {
      if (!names.includes(id)) names.push(id);
      return `${names.indexOf(id) + 1}`;
    });
  return JSON.parse(text) as TurnItem;
}
