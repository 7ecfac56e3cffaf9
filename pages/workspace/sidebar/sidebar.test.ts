import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { expect, test } from "vitest";
import type { ChatRow, SidebarState } from "../store/snapshot.ts";
import { attentionOf } from "./attention.ts";
import { maxSidebarWidth } from "./resizer.tsx";
import { sideOf } from "./row-order.ts";
import { type Painted, placesOf, rowsToDraw } from "./rows-in-view.ts";
import { keepPlaces, sidebarLists } from "./sidebar-lists.ts";
import { type SidebarRow, sidebarRows } from "./sidebar-rows.ts";

const project = (id: string, more: Partial<ProjectRecord> = {}): ProjectRecord => ({
  id,
  name: id,
  cwd: `/p/${id}`,
  createdAt: "2026-01-01",
  ...more,
});
let time = 2000;
/** Each is older than the one before. */
const chat = (id: string, more: Partial<ChatRow> = {}) =>
  ({ id, title: id, archived: false, updatedAt: `${(time -= 1)}`, ...more }) as ChatRow;
const inProject = (projectId: string, more: Partial<ChatRow> = {}): Partial<ChatRow> => ({
  projectId,
  scope: "folder",
  cwd: `/p/${projectId}`,
  ...more,
});

const projects = [project("web"), project("old", { state: "archived" })];
const orders: string[][] = [];
const store = {
  chatList: {
    setPinnedOrder: (order: readonly string[]) => orders.push([...order]),
    reorderPinned: (...move: unknown[]) => orders.push(move.map(String)),
  },
} as never;

function rowsOf(chats: ChatRow[], changes: Partial<SidebarState> = {}): SidebarRow[] {
  const order = { pinnedProjects: [], pinnedOrder: [], pinSort: "manual" } as const;
  const folds = { collapsedProjects: [], foldedSections: [], groupLimits: {} };
  const view = { ...folds, archived: false, unreadOnly: false };
  return sidebarRows(
    sidebarLists(chats, projects, order),
    { ...view, ...changes, canAddProject: true },
    { store, projects },
  );
}
const keys = (rows: readonly SidebarRow[]) => rows.map(({ key }) => key).join(" ");

test("chats stand under what they belong to, archived ones apart", () => {
  const chats = [
    chat("a", inProject("web")),
    chat("b", { pinned: true }),
    chat("c"),
    chat("d", inProject("old")),
    chat("e", inProject("web", { archived: true })),
  ];
  const live = "new-chat section:pinned chat:b section:projects project:web chat:a";
  expect(keys(rowsOf(chats))).toBe(`${live} section:chats chat:c section:archived`);
  expect(keys(rowsOf(chats, { archived: true }))).toBe(
    `${live} section:chats chat:c section:archived project:old chat:d chat:e`,
  );
});

test("a project shows its first five chats, then all, and folded none", () => {
  const chats = Array.from({ length: 7 }, (_none, index) => chat(`c${index}`, inProject("web")));
  const count = (changes?: Partial<SidebarState>) =>
    rowsOf(chats, changes).filter(({ kind }) => kind === "chat").length;
  expect(count()).toBe(5);
  expect(count({ groupLimits: { web: Number.MAX_SAFE_INTEGER } })).toBe(7);
  expect(count({ unreadOnly: true })).toBe(7);
  expect(count({ collapsedProjects: ["web"] })).toBe(0);
});

test("a pinned chat that is dragged takes its group along", () => {
  const pinned = { pinned: true };
  const rows = rowsOf([
    chat("a", pinned),
    chat("b", inProject("web", pinned)),
    chat("c", pinned),
    chat("d", inProject("web", pinned)),
  ]);
  expect(keys(rows)).toContain("section:pinned chat:a pinned:web chat:b chat:d chat:c");
  const order = rows.find(({ key }) => key === "chat:a")?.order;
  const moved = order?.moves("chat:d") ?? "";
  order?.place(moved, "chat:a", "before");
  expect(orders.pop()).toEqual(["chat:b", "chat:d", "chat:a", "chat:c"]);
  const within = rows.find(({ key }) => key === "chat:b")?.order;
  expect(within?.moves("chat:a")).toBeUndefined();
  within?.place("chat:d", "chat:b", "before");
  expect(orders.pop()).toEqual(["chat:a", "chat:d", "chat:b", "chat:c"]);
});

test("between neighbours a drag has only one way", () => {
  const order = { keys: ["a", "b", "c"] };
  expect(sideOf(order, "b", "a", false)).toBe("before");
  expect(sideOf(order, "b", "c", true)).toBe("after");
  expect(sideOf(order, "a", "c", true)).toBe("before");
});

test("only what moves a chat builds the lists anew", () => {
  const chats = [chat("a"), chat("b")];
  const change = (fields: Partial<ChatRow>) =>
    keepPlaces(chats, chats.with(1, { ...chats[1], ...fields } as ChatRow)) === chats;
  expect(change({ title: "New", unread: true, status: "running" })).toBe(true);
  expect(change({ pinned: true })).toBe(false);
  expect(change({ updatedAt: "3000" })).toBe(false);
});

const seenIn = ({ view, rows }: Painted) =>
  rows.flatMap(({ row, top }) => (top >= 0 && top < view.bottom ? `${row.key} ${top}` : []));

test.each([
  ["beside none", 0, 100],
  ["above all in view", 60, 100],
  ["above some in view", 60, 12],
])("chats that come in %s are made step by step, and shown together", (_where, old, more) => {
  const view = { top: 0, bottom: 600 };
  const framesFrom = (before: Painted, rows: SidebarRow[]) => {
    const frames = [before];
    for (;;) {
      const last = frames.at(-1)!;
      const next = rowsToDraw(last, { rows, ...placesOf(rows) }, view, 8);
      if (next === last) return frames;
      frames.push(next);
    }
  };
  const newer = Array.from({ length: more }, (_none, at) => chat(`new-${at}`));
  const known = Array.from({ length: old }, (_none, at) => chat(`old-${at}`));
  const before = framesFrom({ view, rows: [] }, rowsOf(known)).at(-1)!;
  const rows = rowsOf([...newer, ...known]);
  const frames = framesFrom(before, rows);

  const { tops } = placesOf(rows);
  const all = rows.map((row, at) => ({ row, top: tops[at] ?? 0 }));
  const last = frames.at(-1)!;
  expect(seenIn(last)).toEqual(seenIn({ view, rows: all as never }));
  expect(last.rows).toHaveLength(all.filter(({ top }) => top < 600 + 480).length);
  for (const [at, frame] of frames.slice(1).entries()) {
    const made = new Set(frames[at]?.rows.map(({ row }) => row.key));
    const fresh = frame.rows.filter(({ row }) => !made.has(row.key));
    expect(fresh.length).toBeLessThanOrEqual(8);
    const isAsBefore = seenIn(frame).join() === seenIn(before).join();
    const isInPlace = seenIn(frame).every((row) => seenIn(last).includes(row));
    expect(isAsBefore || isInPlace).toBe(true);
    expect(seenIn(frame).length).toBeGreaterThanOrEqual(seenIn(before).length);
  }
});

test("what wants the user is known once, and not among archived chats", () => {
  const asking = { chats: [chat("a", { unread: true }), chat("b"), chat("c", inProject("old"))] };
  const requests = ["b", "c"].map((chatId) => ({ chatId })) as never;
  const attention = attentionOf({ ...asking, requests, projects });
  expect([...attention.waiting, ...attention.unread]).toEqual(["b", "a"]);
  expect(attentionOf({ chats: [...asking.chats], requests, projects })).toBe(attention);
});

test.each([
  [undefined, 900, 268],
  ["html", 900, 243],
  ["side-question", 900, 268],
  [undefined, 1440, 384],
])("beside %s in a window of %d the sidebar may have %d", (kind, width, widest) => {
  const canvasItem = kind ? ({ kind } as never) : null;
  expect(maxSidebarWidth({ canvasOpen: true, canvasItem }, width)).toBe(widest);
});
