import type { CardItem } from "../../workspace/chat/activity/card-call.ts";

const call = (
  name: string,
  args: Record<string, unknown>,
  result?: unknown,
  more: Partial<CardItem> = {},
): CardItem => ({
  id: `${name}-${JSON.stringify(args).length}-${more.status ?? "completed"}`,
  type: "mcpToolCall",
  name,
  status: "completed",
  arguments: args,
  result,
  ...more,
});

const text = (words: string) => ({ content: [{ type: "text", text: words }] });
/** Servers also spell their data out, for agents that read only words. */
const data = (structuredContent: Record<string, unknown>) => ({
  ...text(JSON.stringify(structuredContent)),
  structuredContent,
});

/** Calls as agents make them, each with the state that it is in. */
export const toolCalls: Record<string, readonly CardItem[]> = {
  files: [
    call(
      "list_directory",
      { path: "/home/ada/station", toolSummary: "See what there is" },
      data({
        entries: [
          { name: "migrations", is_directory: true },
          { name: "readings.py", size: 4_812 },
          { name: "weather-station-notes-for-the-winter.md", size: 920_000 },
        ],
      }),
    ),
    call("list_directory", { path: "/home/ada/station/empty" }, data({ entries: [] })),
    call(
      "grep",
      { query: "daily_range", path: "/home/ada/station" },
      data({ output: "station/readings.py\nstation/page.py\ntests/test_page.py", num_results: 3 }),
    ),
    call("grep", { query: "no such word" }, data({ output: "", num_results: 0 })),
    call(
      "view_file",
      { AbsolutePath: "/home/ada/station/readings.py", StartLine: 9, EndLine: 12 },
      text(
        "File Path: readings.py\nTotal Lines: 40\nShowing lines 9 to 12\n" +
          '9: def daily_range(db, sensor):\n10:     """Lowest and highest value."""\n' +
          '11:     return db.execute("SELECT 1", (sensor,))\n12: ',
      ),
    ),
    call("read_file", { path: "/home/ada/station/mast.PNG" }, text("")),
    call(
      "view_file",
      { AbsolutePath: "/home/ada/.zundra/skills/tidy/SKILL.md" },
      text("---\nname: tidy\n---\n# Tidy"),
    ),
    call(
      "skill",
      { skill: "tidy", toolSummary: "Sort the lists" },
      text("Begin with the **longest** list."),
    ),
  ],
  commands: [
    call(
      "run_command",
      { command: "python3 -m unittest" },
      {
        content: [],
        structuredContent: { stdout: "Ran 12 tests in 0.4s\n\nOK", exitCode: 0 },
      },
    ),
  ],
  answers: [
    call(
      "mcp__weather__list_sensors",
      { place: "garden" },
      data({
        rows: Array.from({ length: 60 }, (_, index) => ({
          sensor: `Sensor ${index + 1}`,
          value: 20 - index / 3,
          place: index % 2 ? "Garden" : "الحديقة",
        })),
      }),
    ),
    call("mcp__weather__status", {}, data({ battery: 81, online: true, checkedAt: "2026-10-03" })),
    call(
      "mcp__weather__report",
      {},
      {
        content: [
          { type: "text", text: "The report is ready. See [the page](https://example.org/r)." },
          {
            type: "resource_link",
            name: "october.pdf",
            uri: "file:///home/ada/october.pdf",
            mimeType: "application/pdf",
            size: 182_000,
          },
          {
            type: "resource_link",
            name: "wind.mp3",
            uri: "https://example.org/wind.mp3",
            mimeType: "audio/mpeg",
          },
        ],
      },
    ),
    call(
      "list_tools",
      {},
      data({
        tools: [
          { name: "web_search", description: "Searches the web." },
          { name: "mcp__weather__status", description: "Tells how the station is." },
        ],
      }),
    ),
    call("mcp__weather__secret", { place: "attic", depth: 2 }, text("")),
    call("mcp__weather__status", { slow: true }, undefined, {
      status: "inProgress",
      progressNote: "Asking the station",
    }),
    call("mcp__weather__status", { broken: 1 }, undefined, {
      status: "failed",
      error: "The station does not answer.",
    }),
    call("mcp__weather__status", { refused: 1 }, undefined, { status: "declined" }),
  ],
  workspace: [
    call(
      "workspace_overview",
      {},
      data({
        projects: ["station", "household", "garden", "letters", "taxes", "photos"].map((name) => ({
          name,
        })),
        chats: Array.from({ length: 41 }, () => ({})),
        devices: [
          { deviceName: "Study", online: true },
          { name: "Laptop", online: true },
          { name: "Phone" },
        ],
      }),
    ),
    call(
      "search_workspace_history",
      { query: "dew point" },
      data({
        matches: [
          {
            title: "Slow station page",
            text: "The dew point follows from temperature and humidity, within 0.35 °C.",
          },
          { title: "Reading list", text: "" },
        ],
        coverage: { synchronizedChats: 41 },
      }),
    ),
    call(
      "schedule_task",
      { action: "list" },
      data({
        action: "list",
        tasks: [
          { title: "Water the tomatoes", scheduleText: "Every day at 7:00" },
          { title: "Back up the photos", scheduleText: "Every 30m", enabled: false },
        ],
      }),
    ),
    call(
      "schedule_task",
      { action: "pause", title: "Water the tomatoes" },
      data({ action: "pause" }),
    ),
    call(
      "google_workspace",
      { action: "drive_search", query: "heat pump" },
      data({
        action: "drive_search",
        title: "Google Drive: heat pump",
        items: [
          {
            title: "Offers 2026",
            mimeType: "application/vnd.google-apps.spreadsheet",
            url: "https://docs.google.com/spreadsheets/d/1",
          },
          {
            title: "Letter to the installer",
            mimeType: "application/vnd.google-apps.document",
            status: "Edited yesterday",
          },
        ],
      }),
    ),
  ],
  web: [
    call(
      "browser_snapshot",
      {},
      data({
        url: "https://example.org/tides",
        title: "How tides work",
        tabId: "1",
        downloads: [{ workspacePath: "tides.csv", fileName: "tides.csv" }],
      }),
    ),
    call(
      "fetch_url",
      { url: "https://example.org/tides", title: "How tides work" },
      text("# How tides work\n\nThe moon pulls at the sea, and the earth turns below it."),
    ),
    call(
      "fetch_url",
      { url: "https://hn.algolia.com/api/v1/search" },
      text(
        JSON.stringify({
          hits: [
            {
              objectID: "101",
              title: "Show HN: a weather station",
              author: "ada",
              points: 1_234,
              num_comments: 87,
            },
          ],
        }),
      ),
    ),
    call("fetch_url", { url: "https://example.org/api" }, text('{"readings": [1, 2, 3, {"cut": ')),
    call("exit_plan_mode", { plan: "1. Add the index\n2. Measure the page" }, text("")),
  ],
};
