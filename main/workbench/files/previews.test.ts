import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ChatStore } from "../chats/chat-store.ts";
import { ChatFiles } from "./chat-files.ts";
import type { Previews } from "./previews.ts";

let home: string;
let store: ChatStore;
let chat: ChatRecord;
let previews: Previews;

const onProblem = (error: unknown) => expect.fail(String(error));
const base64 = (text: string) => Buffer.from(text).toString("base64");

function write(path: string, content: string | Buffer): void {
  const file = join(home, "site", path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "zundra-previews-")));
  mkdirSync(join(home, "site"));
  store = new ChatStore(join(home, "data"), { onProblem });
  chat = store.create({ cwd: join(home, "site"), scope: "computer" });
  ({ previews } = new ChatFiles({
    root: join(home, "data"),
    store,
    projects: () => [],
    skills: () => [],
    forgetLoaded: () => {},
    workspaceRoot: (path) => path,
  }));
});
afterEach(async () => {
  await store.stop();
  rmSync(home, { recursive: true, force: true });
});

test("a file is found whose name ends like a place in it", async () => {
  write("Ticket #12", "twelve");
  write("Ticket", "all");
  const found = ["Ticket #12", "Ticket#L3"].map((path) =>
    previews.readFilePreview(chat.id, join(home, "site", path)),
  );
  expect(await Promise.all(found)).toMatchObject([{ content: "twelve" }, { content: "all" }]);
});

test("a page brings its own files along, and nothing from outside the chat's folders", async () => {
  write("css/site.css", 'b { background: url("dot.png") } /* </style */');
  write("css/dot.png", "dot");
  write("my map.png", "map");
  write("beds.json", "[1]");
  write(
    "app.js",
    'import { a } from "./util.js"; import { z } from "lib/z.js"; import b from "./beds.json"',
  );
  write("util.js", 'import "./app.js"; export const a = 1;');
  writeFileSync(join(home, "diary.json"), "private");
  const page = `<script type="importmap">{"imports":{"lib/":"https://cdn.example/lib/"}}</script>
<link rel="stylesheet" href="/css/site.css?v=3"><script type="module" src="./app"></script>
<img src="css/dot.png"><img src="my%20map.png"><img src="../diary.json"><img src="https://example.com/x.png">`;
  write("index.html", page);
  const preview = await previews.readFilePreview(chat.id, "index.html#L3");
  const text = "previewContent" in preview ? String(preview.previewContent) : "";
  expect(preview).toMatchObject({ kind: "text", content: page, truncated: false });
  expect(text).toContain(`url("data:image/png;base64,${base64("dot")}")`);
  expect(text).toContain(`<img src="data:image/png;base64,${base64("map")}">`);
  expect(text).toContain(`"data:application/json;charset=utf-8;base64,${base64("[1]")}"`);
  expect(text).toContain("<\\/style */");
  expect(text).toContain(base64('import "./app.js"; export const a = 1;'));
  expect(text).toContain('from "https://cdn.example/lib/z.js"');
  expect(text).toContain('<img src="../diary.json"><img src="https://example.com/x.png">');
});

test("scripts that wait still wait, and a sheet for print stays one", async () => {
  write("late.js", "document.body.textContent = 1");
  write("old.js", "old()");
  write("paper.css", "b { color: red }");
  write(
    "index.html",
    `<head><script defer integrity="sha384-x" src="late.js"></script><script nomodule src=old.js></script>
<link rel="stylesheet" media="print" href="paper.css"></head><body></body>`,
  );
  const late = base64("document.body.textContent = 1");
  expect(await previews.readFilePreview(chat.id, "index.html")).toMatchObject({
    previewContent: `<head><script defer src="data:text/javascript;charset=utf-8;base64,${late}" data-inlined-src="late.js"></script><script nomodule data-inlined-src="old.js">
old()
</script>
<style rel="stylesheet" media="print" data-inlined-href="paper.css">
b { color: red }
</style></head><body></body>`,
  });
});

test.each([
  ["tags without an end", "<link "],
  ["elements without an end", "<style><script>"],
  ["addresses without an end", "<style>", "url(", "</style>"],
  ["an address of blanks", "<style>url(", " ", "</style>"],
  ["imports of nothing", "<script type=module>", "import ", "</script>"],
  ["an import of blanks", "<script type=module>import", " ", "</script>"],
  ["more files than anybody wants to see", "", "<img src=none.png>"],
])("a page of %s holds nobody up", async (_, start, part = start, end = "") => {
  const length = 1_000_000 - start.length - end.length;
  const page = start + part.repeat(length / part.length) + end;
  write("trap.html", page);
  expect(await previews.readFilePreview(chat.id, "trap.html")).toMatchObject({
    previewContent: page,
  });
});

test("a folder lists what may be opened, and no secret", async () => {
  write("B.txt", "b");
  write("a.txt", "a");
  write("c/one.txt", "1");
  write(".env", "KEY=1");
  chat.scope = "folder";
  writeFileSync(join(home, "outside.txt"), "x");
  symlinkSync(join(home, "outside.txt"), join(home, "site/link.txt"));
  const preview = await previews.readFilePreview(chat.id, ".");
  expect(preview).toMatchObject({
    kind: "directory",
    entries: [
      { name: "c", kind: "directory" },
      { name: "a.txt", kind: "file" },
      { name: "B.txt", kind: "file" },
      { name: "link.txt", kind: "unavailable" },
    ],
  });
  await expect(previews.readFilePreview(chat.id, ".env")).rejects.toThrow("outside this chat");
});

test.each([
  ["a.png", "x", { kind: "image", data: { type: "image/png" } }],
  ["gemini-audio-1.webm", "x", { kind: "audio", data: { type: "audio/webm" } }],
  ["a.pdf", "x", { kind: "pdf", data: { type: "application/pdf" } }],
  ["zero.txt", "a\0b", { kind: "binary" }],
  ["long.txt", `${"a".repeat(1024 * 1024 - 1)}ü`, { content: "a".repeat(1024 * 1024 - 1) }],
  ["excel.csv", Buffer.from("Größe;5", "latin1"), { kind: "text", content: "Größe;5" }],
  ["notes.txt", Buffer.from("\uFEFFGröße", "utf16le"), { kind: "text", content: "Größe" }],
  ["all.log", "line\n".repeat(4_000_000), { kind: "text", truncated: true, size: 20_000_000 }],
  ["broken.xlsx", "no archive", { kind: "text", content: "no archive" }],
])("%s is shown as what it is", async (name, content, shown) => {
  write(name, content);
  expect(await previews.readFilePreview(chat.id, name)).toMatchObject(shown);
});

test("a link leads from page to page inside the folder alone", async () => {
  write("index.html", "<a>");
  write("sub/page 2.html", "two");
  writeFileSync(join(home, "other.html"), "other");
  expect(await follow("sub/page%202.html?x#intro")).toMatchObject({
    content: "two",
    fragment: "intro",
  });
  expect(await follow("#top")).toMatchObject({ content: "<a>", fragment: "top" });
  await expect(follow("../other.html")).rejects.toThrow("outside this chat's workspace");
  await expect(follow("https://example.com/")).rejects.toThrow("cannot be opened");
  await expect(follow("%ZZ.html")).rejects.toThrow("isn't valid");
});

const follow = (link: string) => previews.readHtmlPreviewLink(chat.id, "index.html", link);
