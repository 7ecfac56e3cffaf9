import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import type { SearchReply, SearchResult } from "@zundra/protocol/records/search";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test, vi } from "vitest";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import {
  extensionEntries,
  paletteActions,
  type PaletteEntry,
  settingsEntries,
} from "./palette-entries.ts";
import { matchingEntries, paletteRows, type RowsInput } from "./palette-rows.ts";
import { rowKey, searchResultMeta } from "./result-rows.tsx";
import { queryTest, splitByQuery } from "./search-terms.ts";

test.each([
  ["new chat", "Begin a new chat", true],
  ['"new chat"', "A chat that is new", false],
  ["ＣＨＡＴ", "chat", true],
  ["  ", "anything", true],
])("%j finds %j: %s", (query, text, expected) => {
  expect(queryTest(query)(text)).toBe(expected);
});

test("what was searched for is marked in the text as it stands", () => {
  expect(splitByQuery("Slow (station) page", 'station "(station)"')).toEqual([
    "Slow ",
    "(station)",
    " page",
  ]);
  expect(splitByQuery("my-app/1", "- /")).toEqual(["my", "-", "app", "/", "1"]);
  expect(splitByQuery("As it is", " ")).toEqual(["As it is"]);
});

const entry = (id: string, more: Partial<PaletteEntry> = {}): PaletteEntry => ({
  id,
  section: "actions",
  title: id,
  icon: "plus",
  keywords: "",
  run: () => undefined,
  ...more,
});
const result = (kind: SearchResult["kind"], id: string): SearchResult => ({
  id,
  kind,
  title: id,
  snippet: "",
  updatedAt: "",
});
const reply = (...results: SearchResult[]): SearchReply => ({
  results,
  total: results.length,
  counts: { chat: 0, message: 0, attachment: 0, project: 0 },
  incomplete: 0,
});

function rows(input: Partial<RowsInput>) {
  const usual = { category: "all", query: "", entries: [], isCurrent: true } as const;
  return paletteRows({ reply: undefined, ...usual, ...input }).map(rowKey);
}

test("before anything is typed there is a bit of everything", () => {
  const mates = ["a", "b", "c", "d"].map((id) => entry(id, { section: "mates" }));
  const entries = [entry("new", { isPrimary: true }), entry("other"), ...mates];
  const chats = Array.from({ length: 7 }, (_none, index) => result("chat", `c${index}`));
  const found = reply(result("project", "p"), ...chats, result("message", "m"));
  expect(rows({ entries, reply: found })).toEqual("new a b c c0 c1 c2 c3 c4 p".split(" "));
});

test("groups stand in the order of their best results, before what can be done", () => {
  const found = reply(result("project", "p"), result("message", "m"), result("project", "q"));
  const entries = [entry("do"), entry("set", { section: "settings" })];
  expect(rows({ query: "x", entries, reply: found })).toEqual(["p", "q", "m", "do", "set"]);
});

test("until an answer comes, what still fits of the last one stands in", () => {
  const found = reply(result("chat", "station"), result("chat", "garden"));
  expect(rows({ query: "stat", reply: found, isCurrent: false })).toEqual(["station"]);
});

test("actions are found by other words for them, too", () => {
  const entries = [entry("Switch to dark mode", { keywords: "theme 主题" }), entry("New chat")];
  expect(matchingEntries(entries, "主题 dark").map(({ id }) => id)).toEqual([
    "Switch to dark mode",
  ]);
});

const german = (key: string) => (key === "general.language" ? "Sprache" : key);

test("a page of the settings is found by what stands on it, in the user's language", () => {
  const clientProfile = { platform: "windows", shell: "desktop", touch: false } as const;
  const store = { api: undefined, clientProfile, ui: { setUi: () => undefined } };
  const entries = settingsEntries({ store, t: german, close: () => undefined });
  expect(matchingEntries(entries, "sprache").map(({ id }) => id)).toEqual(["settings:general"]);
});

test.each([
  [{ kind: "project", cwd: "/home/ada/Projects/web" }, "Projects"],
  [{ kind: "message", role: "user", projectId: "p" }, "search.user · Web"],
  [{ kind: "chat", agent: "codex", scope: "scratch", cwd: "/s/1" }, "Codex"],
  [{ kind: "attachment", chatTitle: "", scope: "folder", cwd: "/home/ada/notes" }, "notes"],
  [{ kind: "chat", projectId: "away" }, "Far · general.deviceOffline"],
  [{ kind: "project", projectId: "away" }, "Studio · general.deviceOffline"],
] as const)("%j belongs to %j", (fields, meta) => {
  const far = { storageMode: "local", available: false, primaryDeviceId: "studio" } as const;
  const places = {
    projects: [
      { id: "p", name: "Web", cwd: "/web", createdAt: "" },
      { id: "away", name: "Far", cwd: "/far", createdAt: "", ...far },
    ],
    devices: [{ deviceId: "studio", deviceName: "Studio" }],
  };
  const told = searchResultMeta({ ...result("chat", "r"), ...fields }, places, (key) => key);
  expect(told).toBe(meta);
});

test("what agents can use is found by its name, each once", () => {
  const clientProfile = { platform: "windows", shell: "desktop", touch: false } as const;
  const store = { api: undefined, clientProfile, ui: { setUi: () => undefined } };
  const server = {
    name: "Soil",
    enabled: true,
    envKeys: [],
    headerKeys: [],
    oauthConnected: false,
  };
  const list = {
    managedMcp: [{ ...server, command: "measure" }],
    mcp: { data: [{ name: "soil" }] },
    plugins: null,
    importedSkills: [],
    pluginSkills: [],
    curatedSkills: [],
    curatedPlugins: [],
  } as unknown as ExtensionsSnapshot;
  const found = extensionEntries(list, { store, t: (key) => key, close: () => undefined });
  expect(matchingEntries(found, "measure").map(({ id }) => id)).toEqual(["ext:mcp:Soil"]);
  expect(found).toHaveLength(1);
});

test("what a chat has made opens from the search, also for the first time", async () => {
  const { program, store } = await openPageStore();
  const changes = [{ path: "/w/index.html", kind: "add", diff: "+x" }];
  const items = [{ id: "i", type: "fileChange", changes }];
  const turns = [{ id: "t", status: "completed", items }] as unknown as TurnRecord[];
  const { id } = program.chats.add({ scope: "folder", cwd: "/w", turns });
  await store.chatList.refreshList();
  await store.chats.selectChat(id);
  const tools = { store, menus: {} as never, t: (key: string) => key, close: () => undefined };
  const toggle = () =>
    paletteActions(tools)
      .find((action) => action.id === "action:toggle-artifacts")
      ?.run();
  toggle();
  await vi.waitFor(() => expect(store.getSnapshot().canvasItem?.filePath).toBe("/w/index.html"));
  toggle();
  expect(store.getSnapshot().canvasOpen).toBe(false);
});
