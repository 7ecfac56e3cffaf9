import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { threadMedia } from "../thread-media.ts";
import { searchThread } from "./thread-search.ts";

const photo = { id: "a", name: "leaf.jpg", path: "/leaf.jpg", kind: "image", size: 1 } as const;
const startedAt = "2026-06-10T07:00:00.000Z";

const turn = (id: string, said: string, fields: Partial<TurnRecord> = {}): TurnRecord => ({
  id,
  status: "completed",
  startedAt,
  items: [{ id: `${id}:1`, type: "userMessage", text: said, attachments: [] }],
  ...fields,
});

const chart = {
  id: "c",
  type: "mcpToolCall",
  tool: "show_chart",
  status: "completed",
  mediaResult: { kind: "chartjs", htmlPath: "/out/rain.html", spec: { title: "Rain" } },
};

const turns = [
  turn("beans", "When can the **BEANS** go out?", { pinned: true }),
  turn("quote", "And now?", {
    replyTo: { turnId: "beans", role: "user", excerpt: "the beans" },
  }),
  turn("leaf", "Yellow", {
    items: [{ id: "l", type: "userMessage", text: "Yellow", attachments: [photo] }],
  }),
  turn("chart", "Leaf again", {
    items: [{ id: "p", type: "userMessage", text: "", attachments: [photo] }, chart],
  }),
];

test.each([
  ["", "all", []],
  [" Beans", "all", ["beans", "quote"]],
  ["beans", "pinned", ["beans"]],
  ["the beans", "all", ["beans", "quote"]],
  ["", "pinned", ["beans"]],
  ["", "media", ["leaf", "chart"]],
  ["yellow", "media", ["leaf"]],
] as const)("%j among %s finds %j", (query, filter, found) => {
  expect(searchThread(turns, query, filter)).toEqual(found);
});

test("what was shared is listed once, the newest first", () => {
  expect(threadMedia({ id: "botchat", turns }, "File")).toMatchObject([
    { turnId: "chart", name: "Rain", icon: "chart" },
    { turnId: "leaf", name: "leaf.jpg", icon: "image", time: startedAt },
  ]);
});
