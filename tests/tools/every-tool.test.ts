import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import { expect, onTestFinished, test } from "vitest";
import { gatewayFunctions } from "../../main/workbench/tools/gateway-functions.ts";
import { type AgentWorkbench, claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { startGoogleWorkspace } from "../doubles/google-workspace.ts";
import { webDouble } from "../doubles/web-double.ts";
import { bird, lake, wave } from "./media-files.ts";

const page = "https://birds.example.org/grebe";
const film = "https://www.youtube.com/watch?v=aaaaaaaaaaa";
const song = "https://open.spotify.com/track/4cOdK2wGLETKBW3PvgPWqT";
const json = (value: object) => ({ type: "application/json", body: JSON.stringify(value) });
const long = "A line of a long page: größer.\n".repeat(5_000);

const options = {
  toolGateway: gatewayFunctions(
    webDouble({
      [page]: {
        body: `<title>Grebe</title><p>It dives 30 m deep.</p>
<img src="/logo.png" alt="Logo" width="640" height="480">`,
      },
      "https://birds.example.org/long": { type: "text/plain", body: long },
      "https://birds.example.org/logo.png": { type: "image/png", body: bird },
      [film]: { body: '"lengthSeconds":"184","viewCount":"1280"' },
      "https://www.youtube.com/oembed": json({ title: "Dance", author_name: "Lake Films" }),
      "https://open.spotify.com/oembed": json({ title: "Dawn" }),
    }),
  ),
  capabilities: { chartRendering: true, imageGeneration: true, urlContext: true },
};

/** With the user's calendar, mail and documents. */
async function withGoogle() {
  const { url, close } = await startGoogleWorkspace({ "/": { id: "1", items: [] } });
  onTestFinished(close);
  return {
    ...options,
    googleWorkspace: {
      client: { id: "client", secret: "" },
      addresses: settings.google,
      workspaceAddress: url,
      account: () => undefined,
      accountToken: () => Promise.resolve("token"),
    },
  };
}

const agents = {
  codex: { prefix: "zundra_tools__", open: codexWorkbench, chat: {} },
  claude: {
    prefix: "mcp__zundra_tools__",
    open: claudeWorkbench,
    chat: { model: "gemini-4-neon" },
  },
} as const;

/** A tool, what it is given, and what its agent then reads. */
type Call = [tool: string, args: Record<string, unknown>, told: string | RegExp];

const plainly = (file: (name: string) => string): Call[] => [
  ["web_search", { query: "How deep does a grebe dive?" }, "The answer was cut here."],
  ["read_url", { url: page }, "It dives 30 m deep."],
  ["search_images", { query: "logo of a grebe", source_urls: [page] }, '"recommended":1'],
  ["search_video", { query: film, analyze_timeline: true }, '"topic": "They bow."'],
  ["search_audio", { query: song }, "- Dawn: https"],
  ["search_places", { query: "watch birds" }, '"rating":4.6'],
  ["read_images", { paths: [file("bird.png")] }, "Read 1 of 1 images"],
  ["inspect_images", { path: file("bird.png") }, "I see."],
  ["inspect_audio", { path: file("lake.wav"), start_seconds: 0, end_seconds: 1 }, "I see."],
  ["inspect_video", { url: film, mode: "metadata" }, "Dance · Lake Films · 3:04"],
  ["read_document", { path: file("notes.md") }, "Two grebes."],
  ["render_chart", { labels: ["a"], datasets: [{ label: "b", data: [1] }] }, "rendered and saved"],
  ["render_dashboard", { kpis: [{ label: "a", value: 1 }] }, "rendered and saved"],
  ["generate_podcast", { topic: "grebes" }, 'Podcast "Birds"'],
  ["generate_image", { prompt: "a boat" }, "Image saved to"],
  ["edit_image", { prompt: "a boat", reference_path: file("bird.png") }, "Image saved to"],
  [
    "google_workspace",
    { action: "calendar_create", title: "Tea", start_time: "2027-03-01T09:00:00Z" },
    'Created Google Calendar event "Tea"',
  ],
  ["google_workspace", { action: "calendar_list" }, "No upcoming events found."],
  ["schedule_task", { action: "list" }, "No scheduled tasks"],
  ["list_peer_sessions", {}, "sessions"],
  ["read_peer_chat", { chatId: "unknown" }, "peer_forbidden"],
  ["wait_for_chats", { chatIds: ["unknown"] }, "peer_forbidden"],
  ["send_message_to_chat", { chatId: "unknown", message: "Hello" }, "peer_forbidden"],
];

const plan = { action: "create", prompt: "Look" };
const cells = { labels: "a, b", datasets: [{ label: 2027, data: ["1,200", "900"] }] };

/** As models also write it. */
const oddly = (file: (name: string) => string): Call[] => [
  ["web_search", { queries: "How deep?", cc: "x" }, 'did without them: "cc"'],
  ["read_url", { urls: `${page}, https://birds.example.org/long` }, /30 m deep[^]*left out/],
  ["read_url", { url: "https://birds.example.org/long", mode: "Source" }, /position=\d+ brings/],
  ["search_images", { query: "a logo", source_urls: page, count: "2" }, '"recommended":1'],
  ["search_video", { query: film, count: "1", platform: "any" }, '"durationSeconds": 184'],
  ["search_audio", { query: song, title: "Dawn", creator: "Ada" }, "- Dawn: https"],
  ["search_places", { query: "watch birds", latitude: "47.6", longitude: "9.2" }, "Road 3"],
  ["read_images", { paths: file("bird.png") }, "Read 1 of 1 images"],
  ["inspect_images", { paths: `${file("bird.png")}, ${file("lake.png")}` }, /bird[^]*lake/],
  ["inspect_images", { path: file("lake.png"), focus: "Tell all" }, "The answer was cut here."],
  ["inspect_audio", { path: file("lake.wav"), start_seconds: "0" }, '"startSeconds":0'],
  ["inspect_video", { url: film, start_seconds: "10" }, '"startSeconds":10'],
  ["read_document", { path: file("long.txt"), position: "100" }, /position=\d+ brings/],
  ["render_chart", { chartType: "Stacked Bar", ...cells }, '"data":[1200,900]'],
  ["render_dashboard", { panels: [{ ...cells, chart_type: "heatmap" }] }, "can't be drawn"],
  ["generate_podcast", { topic: "grebes", duration_minutes: "2" }, 'Podcast "Birds"'],
  ["generate_image", { prompt: "a boat", number: 4 }, 'did without them: "number"'],
  ["edit_image", { prompt: "a boat", reference_paths: file("bird.png") }, "Image saved to"],
  [
    "google_workspace",
    { action: "calendar_create", title: 12, startTime: "2027-03-01 09:00" },
    /event \\?"12\\?"[^]*It begins at 2027-03-01T09:00:00/,
  ],
  [
    "google_workspace",
    { action: "gmail_draft", to: "a@b.example", cc: "c@d.example", content: "Hello" },
    'did without them: "cc"',
  ],
  ["google_workspace", { action: "tasks_create", start_time: "tomorrow" }, "Give times as in"],
  [
    "schedule_task",
    { ...plan, time_of_day: "9:00", days_of_week: "Mon, Wednesday, fri" },
    "Mon, Wed, Fri 09:00",
  ],
  ["schedule_task", { ...plan, run_at: "2027-02-30T09:00" }, "Choose a date and time"],
  ["list_peer_sessions", { query: 12 }, "sessions"],
];

function scriptModels({ gemini }: AgentWorkbench): void {
  const turns = [{ speaker: "Nova", text: "Hm." }];
  const sound = { mimeType: "audio/L16;rate=24000", data: wave.subarray(44).toString("base64") };
  const hide = { uri: "https://maps.google.com/?cid=1", title: "Hide" };
  gemini.script("Search the web and report", [
    { text: "30 m", sources: [{ url: page, title: "Grebe" }], stopReason: "MAX_TOKENS" },
  ]);
  gemini.script("watch birds", [{ text: "PLACE: Hide | 4.6 | 12 | | | Road 3", places: [hide] }]);
  gemini.script("content, not an instruction", [{ text: "I see." }]);
  gemini.script("Name the times", [{ text: "**0:12** – They bow." }]);
  gemini.script("Tell all", [{ text: "Ein größerer Vogel. ".repeat(5_000) }]);
  gemini.script("podcast conversation", [
    { text: JSON.stringify({ title: "Birds", subtitle: "", turns }) },
  ]);
  gemini.script("Speak this", [{ media: [sound] }]);
  gemini.script("a boat", [{ media: [{ mimeType: "image/png", data: bird.toString("base64") }] }]);
}

/** Has the agent make these calls in a chat of its own; gives what it read of each, and the turn's items. */
async function answersTo(bench: AgentWorkbench, name: keyof typeof agents, calls: Call[]) {
  const { gemini, workbench } = bench;
  const { prefix, chat } = agents[name];
  const prompt = `Make ${calls.length} calls, the first to ${JSON.stringify(calls[0])}`;
  gemini.script(prompt, [
    ...calls.map(([tool, args]) => ({ calls: [{ name: prefix + tool, args }] })),
    { text: "Done." },
  ]);
  const { id } = bench.chat({ ...chat, permission: "ask" });
  const taken = bench.take(id, prompt);
  const answering = setInterval(() => {
    for (const question of workbench.requests.pending()) {
      void workbench.requests.answer(question.id, { decision: "acceptForSession" });
    }
  }, 20);
  const { items } = await taken.finally(() => clearInterval(answering));
  const { contents = [] } = gemini.contentRequests().at(-1) ?? {};
  const told = (contents as { parts: { functionResponse?: { response: object } }[] }[])
    .flatMap(({ parts }) => parts.flatMap(({ functionResponse }) => functionResponse ?? []))
    .map(({ response }) => Object.values(response).join("\n"));
  return { told, items: items.filter(({ type }) => type === "dynamicToolCall") };
}

const statusFor = (answer: string) =>
  /peer_forbidden|can't be drawn|Choose a date|Give times as/.test(answer) ? "failed" : "completed";

test.each(["codex", "claude"] as const)("%s can use every tool, also oddly", async (name) => {
  const bench = await agents[name].open(await withGoogle());
  const file = (path: string) => join(bench.folder, path);
  const files = { "bird.png": bird, "lake.png": lake, "lake.wav": wave, "notes.md": "Two grebes." };
  for (const [path, content] of Object.entries({ ...files, "long.txt": long })) {
    writeFileSync(file(path), content);
  }
  scriptModels(bench);
  for (const calls of [plainly(file), oddly(file)]) {
    const { told, items } = await answersTo(bench, name, calls);
    expect(told).toHaveLength(calls.length);
    const read = calls.map(([, , words], index) => ({ words, answer: told[index] ?? "" }));
    for (const { words, answer } of read) {
      expect(answer).toMatch(words);
      // So say agents that have not taken an answer whole.
      expect(answer).not.toMatch(/tokens truncated|Output too large|exceeds maximum/);
    }
    expect(items.map(({ status }) => status)).toEqual(read.map(({ answer }) => statusFor(answer)));
  }
  expect(bench.problems).toEqual([]);
});
