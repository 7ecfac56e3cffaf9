import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import type { ToolActivityItem } from "./activity-records.ts";
import { describeToolActivity } from "./tool-activity.ts";

const root = "/Users/me/proj";
const running = { status: "inProgress" };
const own = "mcp__zundra_tools__";
const text = (output: string) => ({ content: [{ type: "text", text: output }] });
const numbered = (first: number, count: number) =>
  Array.from({ length: count }, (_, index) => `${first + index}: line`).join("\n");
const image = "0f8fad5b-d9cb-469f-a165-70867728950e.png";

type Recorded = [
  line: string,
  tool: string,
  args?: object,
  outcome?: Omit<ToolActivityItem, "tool">,
];

/** Every kind of call that agents make, as each of them spells it, and the line that a user reads. */
const transcript: Recorded[] = [
  // Files and commands
  [
    "file: Read a file · src/main.ts (L10–12)",
    "read_file",
    { file_path: `${root}/src/main.ts`, StartLine: 10, EndLine: 40 },
    { result: `Total Lines: 90\nShowing lines 10 to 12\n${numbered(10, 3)}` },
  ],
  [
    "file: Read a file · notes.md (Read full file · 120 lines)",
    "view_file",
    { AbsolutePath: `${root}/notes.md` },
    { result: text(`Total Lines: 120\nShowing lines 1 to 120\n${numbered(1, 120)}`) },
  ],
  ["eye: Viewing an image · 0f8fad5b….png", "read_file", { path: `/p/${image}` }, running],
  ["eye: Couldn’t view image · a.png", "Read", { file_path: "/p/a.png" }, { error: "boom" }],
  ["package: Read a skill · pdf", "Read", { file_path: "/home/me/skills/pdf/SKILL.md" }],
  [
    "folder: Browsed files · proj (3 items)",
    "list_directory",
    { directory_path: root },
    { result: text('{"entries":["b/","a.txt","c/"]}') },
  ],
  ["folder: Browsed files · proj (0 items)", "list_directory", { path: root }],
  ["folder: Browsed files · proj", "LS", { path: root }, { result: "- a.txt" }],
  [
    "search: Searched files · TODO · src (2 matches)",
    "Grep",
    { pattern: "TODO", path: `${root}/src` },
    { result: { output: "./a.ts\n./b.ts\n" } },
  ],
  ["fileDiff: Updated a file · notes.md", "write_file", { TargetFile: `${root}/notes.md` }],
  ["terminal: Run a command · npm test", "run_command", { command: ["bash", "-lc", "npm test"] }],
  ["code: Updated a notebook · a.ipynb", "notebook", { notebook_path: `${root}/a.ipynb` }],
  ["branch: Checked repository (Git)", "mcp__git__log"],
  ["gauge: Ran diagnostics", "get_diagnostics"],
  ["layers: Queried a database (Postgres)", "mcp__postgres__query_db", { sql: "select 1" }],
  // Claude's own names
  ["code: Updated a notebook · a.ipynb", "NotebookEdit", { notebook_path: "/p/a.ipynb" }],
  ["terminal: Run a command · Bash Output", "BashOutput", { bash_id: "b1" }],
  ["terminal: Run a command · Kill Shell", "KillShell", { shell_id: "b1" }],
  ["listCheck: Prepared execution plan · Ship it", "ExitPlanMode", { plan: "# Ship it" }],
  [
    "message: Asked a question · Which one?",
    "AskUserQuestion",
    { questions: [{ question: "Which one?" }] },
  ],
  // The web
  ["globe: Searched the web · rust async", `${own}web_search`, { query: "rust async" }],
  ["globe: Searching the web · a, b", "web_search", { queries: ["a", "b"] }, running],
  [
    "link: Read source pages · 3 pages · a.example, b.example",
    `${own}read_url`,
    { urls: ["https://www.a.example/x", "https://b.example", "https://a.example/y"] },
  ],
  [
    "link: Read a web page · https://a.example/x (a.example)",
    "WebFetch",
    { url: "https://a.example/x" },
  ],
  [
    "link: Read a web page · Source (Source)",
    "functions.fetch_url",
    { url: "https://vertexaisearch.cloud.google.com/grounding-api-redirect/A" },
  ],
  ["image: Searched for images · otters", `${own}search_images`, { query: "otters" }],
  ["film: Searched for videos · otters", `${own}search_video`, { query: "otters" }],
  [
    "audio: Searching music and podcasts · otters",
    `${own}search_audio`,
    { query: "otters" },
    running,
  ],
  ["globe: Searched for places · coffee", `${own}search_places`, { query: "coffee" }],
  ["link: Used Google Workspace · Standup", `${own}google_workspace`, { title: "Standup" }],
  // What agents make
  ["chart: Created a chart · Sales", `${own}render_chart`, { title: "Sales" }],
  ["chart: Building a dashboard · Sales", `${own}render_dashboard`, { title: "Sales" }, running],
  [
    "image: Created an image · Otter",
    `${own}generate_image`,
    { prompt: "An otter", title: "Otter" },
  ],
  ["image: Editing an image · a.png", "edit_image", { reference_paths: ["/p/a.png"] }, running],
  ["image: Image generation", "generate_image", { prompt: "An otter" }, { status: "failed" }],
  [
    "image: Image with references",
    "image_gen",
    { reference_paths: ["/a.png"] },
    { status: "failed" },
  ],
  ["film: Created a video · Otters", "generate_video", { prompt: "Otters" }],
  ["audio: Processed audio · Hello", "text_to_speech", { prompt: "Hello" }],
  ["audio: Created a podcast · Otters", `${own}generate_podcast`, { topic: "Otters" }],
  ["slides: Created slides · Otters", "generate_slides", { topic: "Otters" }],
  // Browser, app windows and workspace
  [
    "globe: Opening a.example · a.example",
    `${own}browser_open`,
    { url: "https://a.example/x" },
    running,
  ],
  ["globe: Open browser · otters", `${own}browser_open`, { url: "otters", query: "otters" }],
  [
    "hand: Downloaded a.pdf",
    `${own}browser_act`,
    {},
    { result: { ...text("Done."), structuredContent: { downloads: [{ fileName: "a.pdf" }] } } },
  ],
  ["user: Waiting for your browser input", `${own}browser_handover`, {}, running],
  ["eye: Inspect app window", `${own}computer_snapshot`],
  ["layers: Review workspace", "zundra_tools.workspace_overview"],
  ["folder: Work on project · p1", `${own}inspect_or_act_on_project`, { projectId: "p1" }],
  // Other agents, the user and time
  ["message: Sent message to chat · Design", `${own}send_message_to_chat`, { chatTitle: "Design" }],
  ["bot: Delegated a task · tester", "spawn_agent", { role: "tester", task: "Write tests" }],
  [
    "message: Asked a question · Which one?",
    "ask_question",
    { questions: [{ question: "Which one?" }] },
  ],
  [
    "listCheck: Prepared execution plan · Ship it",
    "exit_plan_mode",
    { plan: "\n# Ship it\n1. Test" },
  ],
  ["listCheck: Checked progress", "command_status", { id: "7" }],
  ["clock: Updated scheduled tasks · Tests", `${own}schedule_task`, { title: "Tests" }],
  [
    "clock: Updated scheduled tasks (2 items)",
    `${own}schedule_task`,
    { action: "list" },
    { mediaResult: { tasks: [{}, {}] } },
  ],
  // Tools that users connected
  ["grid: Found available tools · calendar", "tool_search", { query: "calendar" }],
  ["layers: Read a resource", "list_mcp_resources"],
  ["package: Used a skill · pdf", "load_skill", { skill: "pdf" }],
  [
    "plug: Used a connected tool · Create refund (Stripe)",
    "call_mcp_tool",
    { ServerName: "stripe", ToolName: "create_refund", Arguments: '{"amount":3}' },
  ],
  ["plug: Used a connected tool", ""],
];

test("every kind of call reads well", () => {
  const lines = transcript.map(([, tool, args, outcome]) => {
    const item = {
      type: "dynamicToolCall",
      status: "completed",
      tool,
      arguments: args,
      ...outcome,
    };
    const { icon, title, subtitle, badge } = describeToolActivity(item, t, root);
    return `${icon}: ${title}${subtitle && ` · ${subtitle}`}${badge ? ` (${badge})` : ""}`;
  });
  expect(lines).toEqual(transcript.map(([line]) => line));
});

test("names of any length stay on one line", () => {
  const long = "a b ".repeat(1000);
  const item = { tool: "schedule_task", server: long, arguments: { title: long } };
  const { subtitle, badge } = describeToolActivity(item, t);
  expect([subtitle.length, badge?.length]).toEqual([200, 48]);
  const read = { tool: "Read", arguments: { file_path: "a.txt", offset: 1, limit: Infinity } };
  expect(describeToolActivity(read, t).badge).toBe("L1");
});

test("an image tells who made it, who paid, and where it lies unless it failed", () => {
  const made = {
    source: "gemini",
    billing: "Google API",
    imageModel: "gemini-image",
    imageModelName: "Gemini Image",
    mimeType: "image/png",
    path: "/p/a.png",
    size: 20,
  };
  const call = { tool: "generate_image", arguments: { prompt: "An otter" }, mediaResult: made };
  const shown = { prompt: "An otter", references: [], editing: false, format: "PNG", size: 20 };
  const source = { label: "Google · Gemini Image", details: "gemini-image · Google API" };
  expect(describeToolActivity(call, t).image).toEqual({ ...shown, source, path: "/p/a.png" });
  expect(describeToolActivity({ ...call, status: "failed" }, t).image).toEqual({
    ...shown,
    source,
  });
  const doubtful = { ...made, billing: "Somebody", path: String.raw`\\server\share\a.png` };
  expect(describeToolActivity({ ...call, mediaResult: doubtful }, t).image).toEqual(shown);
});
