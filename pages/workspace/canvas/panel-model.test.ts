import { expect, test } from "vitest";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { actionCapacity, sharedOut } from "./canvas-actions.ts";
import { downloadName } from "./canvas-download.ts";
import { panelModel, type PanelSources, viewModesOf } from "./panel-model.ts";

const file = (
  name: string,
  kind: CanvasItem["kind"],
  more: Partial<CanvasItem> = {},
): CanvasItem => ({
  id: `file:chat:/w/${name}`,
  kind,
  title: name,
  filePath: `/w/${name}`,
  chatId: "chat",
  ...more,
});

const modelOf = (item: CanvasItem, more: Partial<PanelSources> = {}) =>
  panelModel({
    item,
    items: [],
    tabs: [item],
    viewMode: null,
    selected: "chat",
    cwd: "/w",
    previews: undefined,
    ...more,
  });

test.each<[string, CanvasItem, string]>([
  ["a page without changes", file("a.html", "html", { content: "x" }), "preview"],
  ["a changed page", file("a.html", "html", { diff: "+x" }), "preview diff code"],
  [
    "a page that was opened at a line",
    file("a.md", "markdown", { content: "x", lineRange: { start: 3 } }),
    "preview code",
  ],
  ["a table that was changed", file("a.csv", "csv", { diff: "+x" }), "preview"],
  ["a changed program", file("a.ts", "code", { content: "x", diff: "+x" }), "diff code"],
  ["a change alone", file("a.ts", "diff", { diff: "+x" }), "diff"],
])("%s can be looked at in its ways", (_what, item, modes) => {
  expect(viewModesOf(item).join(" ")).toBe(modes);
});

test("a tab knows what the chat has changed in its file, and leads to the other changes", () => {
  const items = [file("a.ts", "diff", { diff: "+a" }), file("b.ts", "diff", { diff: "+b" })];
  const tab = file("a.ts", "code", { content: "a" });
  const model = modelOf(tab, { items, viewMode: "diff" });
  expect([model.item.diff, model.mode]).toEqual(["+a", "diff"]);
  expect(model.strip).toEqual({ isChanges: true, files: items });
  expect(modelOf({ ...tab, history: "change" }, { items }).strip).toBeUndefined();
});

test("side chats and files have tabs of their own, and none of another chat", () => {
  const side: CanvasItem = { id: "side", kind: "side-question", title: "Why?" };
  const other = file("other.ts", "code", { chatId: "another" });
  const page = file("a.html", "html");
  const tabs = [side, other, page];
  expect(modelOf(side, { tabs }).tabs).toEqual([side]);
  expect(modelOf(file("b.md", "markdown"), { tabs }).tabs.map(({ title }) => title)).toEqual([
    "b.md",
    "a.html",
  ]);
});

test("a narrow header keeps one place for what doesn't fit", () => {
  const measures = { headerGap: 8, tabs: 100, others: 60, button: 28, gap: 0 };
  expect([600, 230, 100].map((header) => actionCapacity({ header, ...measures }))).toEqual([
    3, 2, 1,
  ]);
  expect(sharedOut([1, 2, 3, 4], 3)).toEqual({ inline: [1, 2], more: [3, 4] });
  expect(sharedOut([1, 2, 3], 3)).toEqual({ inline: [1, 2, 3], more: [] });
  expect(sharedOut([1, 2], 1)).toEqual({ inline: [], more: [1, 2] });
});

test.each([
  [file("Quarterly report (v2)", "markdown"), "Quarterly-report-v2.md"],
  [file("???", "svg"), "canvas-item.svg"],
  [file("Version 1.2", "code", { language: "py" }), "Version-1.2.py"],
  [file("Song", "audio", { filePath: "/w/a b.ogg" }), "a b.ogg"],
])("$title is saved under a name that every system takes", (item, name) => {
  expect(downloadName(item)).toBe(name);
});

test("a page that was opened from the conversation is the one that the list has already", () => {
  const page: CanvasItem = { id: "snippet:chat:1:1", kind: "html", title: "Shop", content: "<h1>" };
  const { item, listed } = modelOf(
    { ...page, id: "block:chat:html:<h1>", title: "HTML" },
    { items: [page] },
  );
  expect([item.title, listed.map(({ primary }) => primary)]).toEqual(["Shop", [page]]);
});
