import type { FilePreview } from "@zundra/protocol/records/files";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, value: string) => stored.set(name, value),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const textFile = (path: string, content = "text"): FilePreview => {
  const name = path.split("/").at(-1) ?? "";
  const ext = /\.[^.]+$/.exec(name)?.[0] ?? "";
  return { kind: "text", path, name, ext, size: 4, content, truncated: false };
};

const changeOf = (path: string, diff = "+new"): TurnItem => ({
  id: `change ${path} ${diff}`,
  type: "fileChange",
  status: "completed",
  changes: [{ path, kind: "update", diff }],
});

async function openWithChat() {
  const opened = await openPageStore();
  const { main, program, store } = opened;
  main.answer({ "chats:read-file": (_chatId, path) => textFile(path) });
  const { id } = program.chats.add({ title: "Tides", cwd: "/w/", scope: "folder" });
  await store.chatList.refreshList();
  await store.chats.selectChat(id);
  await settled();
  const shown = () => {
    const { canvasOpen, canvasItem } = store.getSnapshot();
    return (canvasOpen && canvasItem) || undefined;
  };
  return { ...opened, id, shown };
}

const tab = (id: string, kind: CanvasItem["kind"] = "code"): CanvasItem => ({
  id,
  kind,
  title: id,
});
const tabIds = (tabs: readonly CanvasItem[]) => tabs.map(({ id }) => id).join(" ");

test("a closed tab makes room for its neighbour on the same side of the window", async () => {
  const { store, shown } = await openWithChat();
  const { openCanvas, closeCanvasTab } = store.canvas;
  for (const id of ["a", "b", "c"]) openCanvas(tab(id));
  openCanvas(tab("side", "side-question"));
  openCanvas(tab("b"));
  closeCanvasTab(tab("b"));
  expect(shown()?.id).toBe("c");
  closeCanvasTab(tab("c"));
  expect([shown()?.id, tabIds(store.getSnapshot().canvasTabs)]).toEqual(["a", "a side"]);
  closeCanvasTab(tab("a"));
  expect([shown(), tabIds(store.getSnapshot().canvasTabs)]).toEqual([undefined, "side"]);
  openCanvas(store.getSnapshot().canvasItem ?? tab("none"));
  expect(shown()?.id).toBe("a");
});

test("each chat finds its canvas as it was left", async () => {
  const { program, store, id, shown } = await openWithChat();
  const other = program.chats.add({ title: "Moon" });
  await store.chatList.refreshList();
  store.canvas.openCanvas({ ...tab("a"), chatId: id });
  await store.chats.selectChat(other.id);
  expect([shown(), store.getSnapshot().canvasTabs]).toEqual([undefined, []]);
  await store.chats.selectChat(id);
  expect([shown()?.id, store.getSnapshot().canvasTabs.length]).toEqual(["a", 1]);
});

test("a chat that was left keeps no long text of its files, and reads them all on return", async () => {
  const { main, program, store, id, shown } = await openWithChat();
  const other = program.chats.add({ title: "Moon" });
  await store.chatList.refreshList();
  const long = "Tides ".repeat(10_000);
  const { openCanvas, openCanvasFile } = store.canvas;
  main.answer({
    "chats:read-file": (_chatId, path) => {
      if (path.endsWith("missing.ts")) throw new Error("There is no such file.");
      return textFile(path, path.endsWith("long.md") ? long : "short");
    },
  });
  await openCanvasFile(id, "missing.ts");
  await openCanvasFile(id, "short.ts:7");
  await openCanvasFile(id, "chart.html", { content: "as a pie", title: "Tides" });
  await openCanvasFile(id, "long.md", { viewMode: "preview" });
  const left = store.composer.session;
  await store.chats.selectChat(other.id);
  const kept = left.canvasTabs.map(({ content }) => content);
  expect(kept).toEqual(["", "short", "as a pie", undefined]);

  main.answer({ "chats:read-file": (_chatId, path) => textFile(path, `now ${path}`) });
  await store.chats.selectChat(id);
  await settled();
  expect(shown()).toMatchObject({ content: "now /w/long.md", loading: false });
  const again = [];
  for (const item of store.getSnapshot().canvasTabs.slice(0, 3)) {
    openCanvas(item);
    await settled();
    again.push([shown()?.content, shown()?.lineRange?.start, shown()?.error]);
  }
  expect(again).toEqual([
    ["now /w/missing.ts", undefined, undefined],
    ["now /w/short.ts", 7, undefined],
    ["as a pie", undefined, undefined],
  ]);
  expect(store.getSnapshot().canvasTabs).toHaveLength(4);
  expect(shown()).not.toHaveProperty("needsReading");
});

test("files of the cloud and attachments are asked for by their own paths", async () => {
  const { main, program, store } = await openWithChat();
  const asked: string[] = [];
  main.answer({ "chats:read-file": (_chatId, path) => (asked.push(path), textFile(path)) });
  for (const cwd of ["cloud://harbour", "/w"]) {
    const { id } = program.chats.add({ title: cwd, cwd, scope: "folder" });
    await store.chatList.refreshList();
    await store.chats.selectChat(id);
    for (const path of ["./a/b.md", "zundra-attachment:a1"]) {
      await store.canvas.openCanvasFile(id, path);
    }
  }
  expect(asked).toEqual(["a/b.md", "zundra-attachment:a1", "/w/a/b.md", "zundra-attachment:a1"]);
});

test("a file shows what it is now, and late answers are dropped", async () => {
  const { main, program, store, id, shown } = await openWithChat();
  const release = program.hold("chats:read-file");
  let answer: (() => void) | undefined;
  main.answer({
    "chats:read-file": (_chatId, path) =>
      path.endsWith("slow.ts")
        ? new Promise((resolve) => (answer = () => resolve(textFile(path))))
        : textFile(path, "<title>Tide table</title>"),
  });
  release();
  const opening = store.canvas.openCanvasFile(id, "./slow.ts:7");
  expect(shown()).toMatchObject({ filePath: "/w/slow.ts", loading: true, lineRange: { start: 7 } });
  await store.canvas.openCanvasFile(id, "page.html");
  answer?.();
  await opening;
  expect(shown()).toMatchObject({
    kind: "html",
    title: "Tide table",
    subtitle: "page.html",
    loading: false,
  });
  expect(store.getSnapshot().canvasViewMode).toBe("preview");
});

test("a shown file follows what happens to it on the disk", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { main, store, id, shown } = await openWithChat();
  let file: FilePreview | undefined = { ...textFile("/w/a.ts", "old"), modified: 1 };
  const whole = vi.fn<() => void>();
  main.answer({
    "chats:read-file": (_chatId, _path, how) => {
      if (!how?.metadataOnly) whole();
      if (!file) throw new Error("ENOENT: no such file");
      return file;
    },
  });
  const after2Seconds = async (next: FilePreview | undefined) => {
    file = next;
    vi.advanceTimersByTime(2000);
    await settled();
    await settled();
    return [shown()?.content, shown()?.error !== undefined, whole.mock.calls.length];
  };
  await store.canvas.openCanvasFile(id, "/w/a.ts");
  const first = file;
  expect(await after2Seconds(first)).toEqual(["old", false, 1]);
  const newer = { ...textFile("/w/a.ts", "new"), modified: 2 };
  expect(await after2Seconds(newer)).toEqual(["new", false, 2]);
  expect(await after2Seconds(undefined)).toEqual(["new", true, 3]);
  expect(await after2Seconds(undefined)).toEqual(["new", true, 3]);
  expect(await after2Seconds(newer)).toEqual(["new", false, 4]);
  store.canvas.closeCanvas();
  expect(vi.getTimerCount()).toBe(0);
});

test("a file that was changed in another program is read again when the user comes back", async () => {
  const { main, store, id, shown } = await openWithChat();
  await store.canvas.openCanvasFile(id, "notes.md");
  main.answer({ "chats:read-file": (_chatId, path) => textFile(path, "changed") });
  await main.tell("app:window-state", { active: false });
  await main.tell("app:window-state", { active: true });
  await settled();
  expect(shown()).toMatchObject({ content: "changed", loading: false });
});

test("a file that was still being read when something else was shown is read on return", async () => {
  const { main, store, id, shown } = await openWithChat();
  const { openCanvasFile, openCanvas, closeCanvas } = store.canvas;
  const leave = async (doOther: () => void) => {
    main.answer({ "chats:read-file": () => new Promise(() => {}) });
    void openCanvasFile(id, "slow.ts");
    await settled();
    doOther();
    main.answer({ "chats:read-file": (_chatId, path) => textFile(path) });
  };
  await leave(closeCanvas);
  openCanvas(store.getSnapshot().canvasItem ?? tab("none"));
  await settled();
  expect(shown()).toMatchObject({ content: "text", loading: false });
  await leave(() => openCanvas(tab("other")));
  openCanvas(store.getSnapshot().canvasTabs[0] ?? tab("none"));
  await settled();
  expect(shown()).toMatchObject({ content: "text", loading: false });
});

test("whoever gets another file than the one that was named reads so", async () => {
  const { main, store, id } = await openWithChat();
  const open = async (path: string, found: string, linked = "/w/none") => {
    main.answer({
      "chats:read-file": (_chatId, _path, how) => textFile(how?.literalPath ? linked : found),
    });
    store.notices.clearNotice();
    await store.canvas.openCanvasFile(id, path);
    return store.getSnapshot().notice?.message;
  };
  expect(await open("c/index.html", "/w/a/index.html")).toBe("local.canvas.otherFile");
  expect(await open("now/index.html", "/w/a/index.html", "/w/a/index.html")).toBeUndefined();
  expect(await open("./index.html:3", "/w/a/index.html")).toBeUndefined();
  expect(await open("/w/a/index.html", "/w/a/index.html")).toBeUndefined();
});

test("a file that can't be read shows what the chat knows of it, or why", async () => {
  const { main, program, store, id, shown } = await openWithChat();
  program.chats.get(id).turns.push({
    id: "turn",
    status: "completed",
    startedAt: "2026-01-01T00:00Z",
    items: [changeOf("/w/a.md", "+# Tides")],
  });
  await store.chats.selectChat(id);
  main.answer({ "chats:read-file": () => Promise.reject(new Error("ENOENT: no such file")) });
  await store.canvas.openCanvasFile(id, "a.md");
  expect(shown()).toMatchObject({
    kind: "markdown",
    content: "# Tides",
    history: "change",
    error: "artifact.latestUnavailable",
  });
  await store.canvas.openCanvasFile(id, "b.md");
  expect(shown()).toMatchObject({ loading: false, error: "canvas.fileMissing" });
});

test("the only thing that a turn made opens by itself, until the user has closed one", async () => {
  const { program, store, id, shown } = await openWithChat();
  const take = async (...items: TurnItem[]) => {
    program.chats.send(id, { text: "Make it" });
    for (const item of items) program.chats.item(id, item);
    program.chats.end(id);
    await settled();
    await settled();
  };
  await take(changeOf("/w/a.html"), changeOf("/w/b.html"));
  expect(shown()).toBeUndefined();
  await take(changeOf("/w/b.html", "+newer"), changeOf("/w/c.css"));
  expect(shown()).toMatchObject({ filePath: "/w/b.html", loading: false });
  store.canvas.closeCanvas();
  await take(changeOf("/w/d.html"));
  expect(shown()).toBeUndefined();
});

test("what an answer says is served here opens by itself only where it is a preview of the chat's", async () => {
  const { main, program, store, id, shown } = await openWithChat();
  const site = { root: "/w/site", title: "site", entryPaths: ["/w/site/index.html"], revision: 1 };
  const running = { ...site, mode: "static", available: true, status: "running" } as const;
  main.answer({ "project-preview:list": () => [{ ...running, url: "http://127.0.0.1:4000/" }] });
  const answer = async (text: string) => {
    program.chats.send(id, { text: "Start it" });
    program.chats.item(id, changeOf("/w/a.html", `+${text}`));
    program.chats.say(id, text);
    program.chats.end(id);
    await settled();
    await settled();
  };
  await answer("It runs at `http://localhost:3000/delete?all`: open http://localhost:3000/!");
  expect(shown()).toBeUndefined();
  await answer("It runs at `http://127.0.0.1:4000/`.");
  expect(shown()).toMatchObject({ kind: "project", projectRoot: "/w/site" });
  expect(store.getSnapshot().canvasViewMode).toBe("preview");
});

test("files that changed since they were seen are marked, and the one that is shown is read again", async () => {
  const { main, program, store, id, shown } = await openWithChat();
  const unseen = () => Object.keys(store.getSnapshot().artifactUnseen);
  program.chats.send(id, { text: "Change them" });
  program.chats.item(id, changeOf("/w/a.ts"));
  program.chats.item(id, changeOf("/w/b.ts"));
  await settled();
  expect(unseen()).toEqual(["/w/a.ts", "/w/b.ts"]);
  await store.canvas.openCanvasFile(id, "/w/a.ts:7");
  expect(unseen()).toEqual(["/w/b.ts"]);
  main.answer({ "chats:read-file": (_chatId, path) => textFile(path, "newer") });
  program.chats.item(id, changeOf("/w/a.ts", "+newer"));
  await settled();
  await settled();
  expect([shown()?.content, unseen()]).toEqual(["newer", ["/w/b.ts"]]);
  expect(shown()?.diff).toContain("+newer");

  // It keeps its tab and its lines, also when the tab after it closes.
  store.canvas.openCanvas(tab("c"));
  store.canvas.closeCanvasTab(tab("c"));
  await settled();
  expect(shown()?.lineRange).toMatchObject({ start: 7 });
  expect(store.getSnapshot().canvasTabs).toHaveLength(1);
});

test("a file whose change was taken back is read again", async () => {
  const { main, program, store, id, shown } = await openWithChat();
  program.chats.send(id, { text: "Change it" });
  program.chats.item(id, changeOf("/w/a.ts"));
  program.chats.end(id);
  await settled();
  await store.canvas.openCanvasFile(id, "/w/a.ts");
  main.answer({ "chats:read-file": (_chatId, path) => textFile(path, "as before") });
  await store.turns.restoreTurn(program.chats.get(id).turns[0]?.id ?? "");
  await settled();
  expect(shown()).toMatchObject({ content: "as before", loading: false });
  expect(shown()).not.toHaveProperty("diff");
});

test("an item is quoted as a mention with its lines, or with what was selected", async () => {
  const { program, store } = await openWithChat();
  const item = {
    ...tab("a"),
    filePath: "/h/zundra/artifacts/a b.ts",
    lineRange: { start: 3, end: 3 },
  };
  store.composer.setDraft("See");
  store.canvas.quoteCanvasToDraft(item);
  expect(store.getSnapshot().draft).toBe('See @"a b.ts#L3" ');
  expect(store.getSnapshot().attachments[0]?.reference).toMatchObject({ startLine: 3, endLine: 3 });
  store.composer.setDraft("");
  store.canvas.quoteCanvasToDraft({ ...item, language: "ts" }, " x = 1 ");
  expect(store.getSnapshot().draft).toBe('@"a b.ts#L3"\n```ts\nx = 1\n```');
  store.composer.setDraft("");
  store.canvas.quoteCanvasToDraft({ ...tab("x"), url: "https://x.org", title: "X" });
  expect(store.getSnapshot().draft).toBe("[X](https://x.org) ");
  expect(program.chats.queue).toEqual([]);
});

test("kinds have their widths, unless the user has chosen one", async () => {
  const { main, store } = await openWithChat();
  const { openCanvas, resizeCanvas, resetCanvasSurfaceWidth } = store.canvas;
  const width = () => store.getSnapshot().stageWidth;
  openCanvas(tab("a"));
  expect(width()).toBe(600);
  openCanvas(tab("b", "html"));
  openCanvas(tab("a"));
  expect(width()).toBe(860);
  resizeCanvas("stage", 700, 0.5, { kind: "code", shellWidth: 1400 });
  openCanvas(tab("c", "pdf"));
  expect(width()).toBe(700);
  expect(store.getSnapshot()).toMatchObject({ userStageCustomTier: "reader", userStageRatio: 0.5 });
  resetCanvasSurfaceWidth("stage");
  expect(store.getSnapshot()).toMatchObject({ stageWidth: 700, userStageWidth: null });
  resizeCanvas("stage", 900);
  await main.tell("app:reset-layout");
  expect(store.getSnapshot()).toMatchObject({ stageWidth: 700, userStageWidth: null });
});

test("a narrow window closes its sidebar for the canvas, and has it back afterwards", async () => {
  const screen = { availWidth: 1000, availHeight: 800 };
  const events = { addEventListener: () => {}, removeEventListener: () => {} };
  vi.stubGlobal("window", { innerWidth: 1000, outerHeight: 700, screen, ...events });
  const { store } = await openWithChat();
  const isCollapsed = () => store.getSnapshot().sidebarCollapsed;
  store.canvas.openCanvas(tab("a"));
  expect(isCollapsed()).toBe(true);
  store.canvas.closeCanvas();
  expect(isCollapsed()).toBe(false);
  store.canvas.openCanvas(tab("a"));
  store.ui.setUi({ sidebarCollapsed: false });
  store.canvas.openCanvas(tab("b", "html"));
  expect(isCollapsed()).toBe(false);
});
