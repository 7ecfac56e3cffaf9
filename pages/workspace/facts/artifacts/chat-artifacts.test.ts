import type { TurnItem } from "@zundra/protocol/records/turn";
import { describe, expect, test } from "vitest";
import { workTime } from "../../../../tests/work-time.ts";
import { groupArtifactsByProject, summarizeArtifacts } from "./artifact-groups.ts";
import { displayPathParts } from "./artifact-paths.ts";
import { cleanArtifactText } from "../../canvas/views/artifact-text.ts";
import { injectChartViewType } from "../../canvas/views/chart-view-type.ts";
import { artifactTitleForPath } from "./artifact-titles.ts";
import { extractChatArtifacts } from "./chat-artifacts.ts";
import type { CanvasItem } from "./canvas-item.ts";
import { htmlTitleFromDiff } from "./document-title.ts";
import { deckTitle, isDeckFileName, isSlideDeckHtml } from "./slide-decks.ts";

type Items = readonly Omit<TurnItem, "id">[];

/** A chat in /p, a turn for each list of items. */
const chatOf = (...turns: readonly Items[]) => ({
  id: "chat",
  cwd: "/p",
  scope: "folder",
  turns: turns.map((items, place) => ({
    id: `turn ${place + 1}`,
    items: items.map((item, at) => ({ id: `item ${place + 1}.${at + 1}`, ...item })),
  })),
});

const says = (text: string, fields: Partial<TurnItem> = {}) => ({
  type: "agentMessage",
  text,
  ...fields,
});
const changes = (path: string, diff = "+x", kind = "update") => ({
  type: "fileChange",
  status: "completed",
  changes: [{ path, kind, diff }],
});
const titles = (items: readonly CanvasItem[]) => items.map(({ title }) => title);

test("codes that can be shown are artifacts, numbered through the chat; others stay text", () => {
  const html = "```html\n<title>Tides &amp; moon</title>\n```";
  const chat = chatOf(
    [
      says(
        `${html}\n\`\`\`bash\nls\n\`\`\`\n\`\`\`mermaid\ngraph TD\n\`\`\`\n\`\`\`csv\na,b\n\`\`\``,
      ),
    ],
    [
      says("```svg\n<svg>\n```\n```csv\n \n```"),
      says("```csv\nstill coming", { status: "inProgress" }),
    ],
    [says("```csv\na\n```", { phase: "commentary" })],
  );
  expect(extractChatArtifacts(chat)).toMatchObject([
    { id: "snippet:chat:item 1.1:1", kind: "html", title: "Tides & moon", subtitle: "HTML" },
    { id: "snippet:chat:item 1.1:2", kind: "csv", title: "Data Table 2.csv" },
    { id: "snippet:chat:item 2.1:1", kind: "svg", title: "SVG Graphic 3" },
    { id: "snippet:chat:item 2.2:1", content: "still coming" },
  ]);
});

test("of links only local servers and documents count, each once", () => {
  const server = "[app](http://localhost:5173/)";
  const text = `${server} ${server} http://localhost:5173/ [web](https://example.org)
    [a](./plan.pdf) [b](notes.md) [c](readme.txt) [d](.zundra-qa/x.png) ![e](/tmp/chart.png)`;
  const [site, ...files] = extractChatArtifacts(chatOf([says(text)]));
  expect(site).toMatchObject({
    kind: "web",
    title: "localhost:5173",
    url: "http://localhost:5173/",
  });
  expect(files.map(({ filePath }) => filePath)).toEqual(["/p/plan.pdf", "/tmp/chart.png"]);
  const scratch = { ...chatOf([says("[b](notes.md)")]), scope: "scratch" };
  expect(titles(extractChatArtifacts(scratch))).toEqual(["notes.md"]);
});

test("a changed file is one artifact with what its last turn did to it", () => {
  const first = changes("a.css", "+one");
  const chat = chatOf(
    [first, changes("/p/a.css", "-two"), changes("b.css")],
    [changes("b.css", "", "delete"), says("[b](a.css)")],
  );
  expect(extractChatArtifacts(chat)).toMatchObject([
    { kind: "diff", title: "a.css", filePath: "/p/a.css", diff: "+one\n-two", turnId: "turn 1" },
  ]);
  const later = chatOf([first], [changes("a.css", "+three")]);
  expect(extractChatArtifacts(later)).toMatchObject([{ diff: "+three", turnId: "turn 2" }]);
});

test("pages come before the files beside them, the first page first", () => {
  const files = ["s/style.css", "other.ts", "s/about.html", "s/index.html"];
  const chat = chatOf(files.map((path) => changes(path)));
  const items = extractChatArtifacts(chat);
  expect(titles(items)).toEqual(["index.html", "about.html", "style.css", "other.ts"]);
});

const call = (tool: string, result: object, fields = {}) => ({
  type: "mcpToolCall",
  status: "completed",
  tool,
  result: { structuredContent: result },
  ...fields,
});

test("what tools made is named by their answers", () => {
  const chat = chatOf([
    { type: "generatedImage", path: "/m/0a.png" },
    call("zundra.generate_speech", { audioPath: "/m/talk.mp3", title: " The tides " }),
    call("render_chart", { html: "<script>new Chart()</script>", spec: { title: "Heights" } }),
    call("render_chart", { html: "<p>" }, { status: "failed" }),
    call("generate_image", { imageOperation: "generate", path: "/m/0a.png", title: "A&amp;B" }),
  ]);
  expect(extractChatArtifacts(chat)).toMatchObject([
    { kind: "image", title: "0a.png" },
    { kind: "audio", title: "The tides", subtitle: "talk.mp3" },
    {
      id: "chart:chat:item 1.3",
      kind: "html",
      title: "Heights",
      subtitle: "Tailwind CSS · Chart.js",
    },
  ]);
  expect(artifactTitleForPath(chat, "0a.png")).toBe("A&B");
});

test("nothing is found twice: a new word leaves the list as it is", () => {
  const chat = chatOf([changes("a.css")], [says("One")]);
  const artifacts = extractChatArtifacts(chat);
  const [first, second] = chat.turns;
  const grown = { id: "item 2.1", ...says("One more") };
  const later = { ...chat, turns: [first!, { ...second!, items: [grown] }] };
  expect(extractChatArtifacts(later)).toBe(artifacts);
  expect(extractChatArtifacts({ ...later, cwd: "/q" })).not.toBe(artifacts);
  expect(summarizeArtifacts(artifacts, "/p")).toBe(summarizeArtifacts(artifacts, "/p"));
});

const file = (filePath: string, fields: Partial<CanvasItem> = {}): CanvasItem => ({
  id: filePath,
  title: filePath,
  kind: filePath.endsWith("html") ? "html" : "diff",
  filePath,
  diff: "+x",
  ...fields,
});

describe("groups", () => {
  test("files belong to the one page in the nearest folder above them", () => {
    const items = [
      file("/p/s/a.css"),
      file("/p/s/index.html"),
      file("/p/s/in/b.js"),
      file("/p/two/a.html"),
      file("/p/two/b.html"),
      file("/p/two/c.css"),
    ];
    const groups = groupArtifactsByProject(items).map(({ files }) => titles(files));
    expect(groups).toEqual([
      ["/p/s/index.html", "/p/s/a.css", "/p/s/in/b.js"],
      ["/p/two/a.html"],
      ["/p/two/b.html"],
      ["/p/two/c.css"],
    ]);
  });

  test("changed files are listed as in a folder, and count where there is nothing else", () => {
    const items = [file("/p/b/x.ts"), file("/p/z.ts"), file("/p/a/y.ts"), file("/p/z.ts")];
    const { changedFiles, deliverableGroups, badgeCount } = summarizeArtifacts(items, "/p");
    expect(titles(changedFiles)).toEqual(["/p/z.ts", "/p/a/y.ts", "/p/b/x.ts"]);
    expect([deliverableGroups, badgeCount]).toEqual([[], 3]);
  });
});

test.each([
  ["/p/src/app.js", { dir: "src/", base: "app.js", rel: "src/app.js" }],
  ["/p", undefined],
  ["/home/a/zundra/artifacts/x/y.png", { base: "y.png", rel: "y.png" }],
  ["/h/zundra/workspaces/2026-01-02-0123ab/in/a.md", { dir: "in/", base: "a.md", rel: "in/a.md" }],
  ["/elsewhere/a.md", { base: "a.md", rel: "a.md" }],
])("%s is shown as the user knows it", (path, parts) => {
  expect(displayPathParts(path, "/p")).toEqual(parts);
});

test("presentations are known by their name or by their slides", () => {
  expect(
    ["pitch-deck_v2.html", "slides.htm", "decking.html", "deck.pdf"].map(isDeckFileName),
  ).toEqual([true, true, false, false]);
  expect(deckTitle("", "pitch-deck_v2.html")).toBe("pitch deck v2");
  const pages = [
    '<section class="big slide">',
    '<section class="slides-off">',
    "<b data-zundra-deck>",
  ];
  expect(pages.map((page) => isSlideDeckHtml(page))).toEqual([true, false, true]);
});

const diff = (title: string) => `@@ -0,0 +1 @@\n-<title>Old</title>\n+<title>${title}</title>`;

test("texts and titles lose what no reader needs", () => {
  const article =
    "Created At: today\nCompleted At: now\nTitle: Tides\n\n# TIDES\n\nThe full content of the article " +
    "at https://x.org has been saved to: /a.md\nYou can use the view_file tool.\nHigh and low.";
  expect(cleanArtifactText(article, "Tides")).toBe("High and low.");
  expect(cleanArtifactText("---\na: b\n---\n\nText")).toBe("Text");
  expect(
    ["A &amp; B", "UNTITLED", "tides.html", "canvas"].map((title) =>
      htmlTitleFromDiff(diff(title), "tides.html"),
    ),
  ).toEqual(["A & B", undefined, undefined, undefined]);
});

test.each([
  ["a presentation", isSlideDeckHtml, "<section "],
  ["a chart", (text: string) => injectChartViewType(text, "bar"), '<script id="zundra-chart-spec"'],
  ["a saved article", cleanArtifactText, "The full content of the article at "],
])("looking for %s in what only begins like it takes no time", (_, look, start) => {
  const started = workTime();
  look(start.repeat(20_000));
  expect(workTime() - started).toBeLessThan(2000);
});
