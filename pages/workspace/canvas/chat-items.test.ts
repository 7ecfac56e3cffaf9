import type { PreviewView } from "@zundra/protocol/records/previews";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import { expect, test } from "vitest";
import type { OpenChat, SideQuestion } from "../store/snapshot.ts";
import { canvasItemsOfChat, stageItemsOfChat } from "./chat-items.ts";

const made = "/w/site/index.html";
const chat = {
  id: "c",
  cwd: "/w",
  scope: "folder",
  turns: [
    {
      id: "t",
      status: "completed",
      items: [{ id: "i", type: "fileChange", changes: [{ path: made, kind: "add", diff: "+x" }] }],
    },
  ],
} as unknown as OpenChat;
const preview = (fields: Partial<PreviewView> = {}): PreviewView => ({
  root: "/w/site",
  title: "site",
  entryPaths: [made, "/w/site/dist/index.html"],
  mode: "vite",
  available: true,
  status: "stopped",
  revision: 0,
  ...fields,
});
const asked = (fields: Partial<SideQuestion> = {}) =>
  ({ id: "q", chatId: "c", question: "Why?", messages: [], text: "", ...fields }) as SideQuestion;

test("beside a chat are its artifacts, its projects with other pages, its side chats and schedules", () => {
  const snapshot = {
    chat,
    selected: "c",
    projectPreviews: [preview()],
    sideQuestions: { q: asked(), other: asked({ id: "other", chatId: "d" }) },
    schedules: [{ id: "s", chatId: "c" } as ScheduledTask],
  };
  const items = canvasItemsOfChat(snapshot);
  expect(items.map(({ kind, filePath, id }) => [kind, filePath ?? id])).toEqual([
    ["html", made],
    ["project", "project-preview:/w/site"],
    ["html", "/w/site/dist/index.html"],
    ["side-question", "side-question:q"],
    ["schedule", "schedule:c"],
  ]);

  const files = ["/w/one/index.html", "/w/gone.html", made].map((path) => ({ path, kind: "add" }));
  const gone = { files: [{ path: "/w/gone.html", kind: "delete" }] };
  const turns = [
    { ...chat.turns[0], checkpoint: { files } },
    { id: "u", items: [], checkpoint: gone },
  ];
  const withCommands = { ...snapshot, chat: { ...chat, turns } as unknown as OpenChat };
  const [, , , page] = stageItemsOfChat(withCommands);
  expect(page).toMatchObject({ kind: "html", filePath: "/w/one/index.html" });
  expect(stageItemsOfChat(withCommands)).toHaveLength(4);

  const later = {
    ...snapshot,
    projectPreviews: [preview({ status: "running", revision: 3, url: "http://127.0.0.1:1/" })],
    sideQuestions: { q: asked({ text: "Because" }) },
  };
  expect(canvasItemsOfChat(later)).toBe(items);
  expect(stageItemsOfChat({ ...later, chat: null, selected: null })).toHaveLength(1);
});
