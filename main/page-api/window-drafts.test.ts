import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DraftSnapshot } from "@zundra/protocol/records/drafts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { addDrawn } from "../../tests/doubles/drawn-window.ts";
import { type DraftOptions, type OpenWindow, OpenWindows } from "../open-windows.ts";
import { DraftStore } from "../workbench/chats/draft-store.ts";
import { WindowDrafts } from "./window-drafts.ts";

let folder: string;
let desktop: FakeShell;
let windows: OpenWindows;
let uid: string | undefined;
let drafts: WindowDrafts;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-drafts-"));
  desktop = fakeShell();
  windows = new OpenWindows();
  uid = "ada";
  drafts = new WindowDrafts({
    store: new DraftStore(folder),
    account: () => uid,
    windows,
    createWindow: async (window) => openWindow(window.drafts),
  });
});
afterEach(() => rmSync(folder, { recursive: true }));

const openWindow = (drafts: DraftOptions): OpenWindow =>
  addDrawn(windows, { window: desktop.openWindow(), drafts });

const chatId = "0f0e0d0c-0000-4000-8000-000000000001";

/** A draft for a new chat and, with two texts, one for an old chat. */
const snapshot = (...texts: string[]): DraftSnapshot => ({
  currentKey: "work:new",
  entries: texts.map((draft, at) => ({
    key: at === 0 ? "work:new" : `work:${chatId}`,
    module: "work",
    agent: "zundra",
    selected: at === 0 ? null : chatId,
    stagedChatId: null,
    draft,
    attachments: [{ id: "a", name: "a.txt", path: "/a.txt", kind: "file", size: 1 }],
    projectId: null,
    config: { model: "", effort: "medium", permission: "ask", scope: "scratch", cwd: null },
  })),
});

test("a closed window's drafts come back where they are asked for, from the wanted one on", async () => {
  const first = openWindow({ latest: true });
  expect(drafts.load(first)).toBeNull();
  drafts.save(first, snapshot("one", "two"));
  const key = `work:${chatId}`;
  const owner = drafts.list()[0]?.owner ?? "";

  await drafts.open(owner, key);
  expect(desktop.windows[0]?.contents.received("app:restore-draft")).toEqual([[key]]);
  first.window.close();
  await drafts.open(owner, key);
  const [open] = windows.all;
  if (!open) throw new Error("No window was opened.");
  const loaded = drafts.load(open);
  expect(loaded?.currentKey).toBe(key);
  expect(loaded?.entries[0]?.attachments[0]?.unavailable).toBe(true);
  await expect(drafts.open(owner, "work:none")).rejects.toThrow("This saved draft is unavailable.");
});

test("nobody sees or changes another account's drafts, not even in the same window", () => {
  const window = openWindow({ latest: true });
  drafts.load(window);
  drafts.save(window, snapshot("secret"));
  uid = "eve";
  expect(() => drafts.save(window, snapshot("mine"))).toThrow("no drafts of this account");
  expect([drafts.load(window), drafts.list()]).toEqual([null, []]);
  drafts.save(window, snapshot("mine"));
  uid = "ada";
  expect(drafts.load(window)?.entries[0]?.draft).toBe("secret");
  uid = undefined;
  expect(() => drafts.load(window)).toThrow("Their original file was preserved.");
});
