import { expect, test } from "vitest";
import {
  browserViewKey,
  defaultCanvasViewMode,
  isSameCanvasItem,
  previewKindForPath,
  projectPreviewItem,
  upsertCanvasTab,
} from "./canvas-items.ts";

test.each([
  [".XHTML", "", "html", "preview"],
  ["mdx", "", "markdown", "preview"],
  ["patch", "", "diff", "diff"],
  ["ts", "<html>", "code", "code"],
  ["json", '{"total": 1, "rows" : [{}]}', "json", "preview"],
  ["json", '{"rows": 1}', "code", "code"],
  ["", " <!DOCTYPE html>", "html", "preview"],
  ["", "<svgs>", "code", "code"],
])("a file %j with %j is shown as %s", (extension, content, kind, mode) => {
  expect(previewKindForPath(extension, content)).toBe(kind);
  expect(defaultCanvasViewMode({ kind })).toBe(mode);
});

const preview = { root: "/p", title: "Site", entryPaths: ["/p/index.html"] };
const page = { id: "page", kind: "html", filePath: "/p/index.html" };

test.each([
  ["a page and its project", page, projectPreviewItem(preview, "c"), true],
  ["an old tab of a file", page, { id: "file:c:/p/./index.html:turn:1", kind: "html" }, true],
  ["a file and an earlier state", page, { ...page, id: "old", history: "change" }, false],
  ["two addresses", { id: "a", kind: "web", url: "x" }, { id: "b", kind: "web", url: "y" }, false],
])("are %s one document?", (_, a, b, expected) => {
  expect(isSameCanvasItem(a, b, [preview])).toBe(expected);
  expect(isSameCanvasItem(b, a, [preview])).toBe(expected);
});

const tab = (id: string, chatId?: string) => ({ id, kind: "code", chatId });

test("a tab is replaced in its place; of 25 the oldest goes, and so do those of other chats", () => {
  const full = Array.from({ length: 24 }, (_, index) => tab(`t${index}`));
  const again = { ...tab("t3"), title: "New" };
  expect(upsertCanvasTab(full, again)[3]).toBe(again);
  const ids = upsertCanvasTab(full, tab("new")).map(({ id }) => id);
  expect([ids.length, ids[0], ids.at(-1)]).toEqual([24, "t1", "new"]);
  expect(upsertCanvasTab([tab("a", "1"), tab("b", "2"), tab("c")], tab("d"), "2")).toHaveLength(3);
});

const key = (url: string) => browserViewKey({ id: "x", kind: "web", url }, "c");

test("the id of a browser tab stays short and still tells long addresses apart", () => {
  const room = 180 - key("").length - 1;
  expect(key("")).toBe("web:chat:c:x");
  expect(key("a".repeat(room + 2))).toHaveLength(180);
  expect(key("a".repeat(room + 3))).toMatch(/^web:chat:c:a{129}#[0-9a-f]{16}$/);
  expect(key(`${"a".repeat(200)}b`)).not.toBe(key(`${"a".repeat(200)}c`));
  expect(browserViewKey({ id: "x", kind: "project", projectRoot: "/p/" })).toBe("web:project:/p:x");
});
