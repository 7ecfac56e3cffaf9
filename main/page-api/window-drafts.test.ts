import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DraftChanges, DraftEntry } from "@zundra/protocol/records/drafts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { addDrawn } from "../../tests/doubles/drawn-window.ts";
import { ManualClock } from "../../tests/doubles/manual-clock.ts";
import { type DraftOptions, type OpenWindow, OpenWindows } from "../open-windows.ts";
import { DraftStore } from "../workbench/chats/drafts/draft-store.ts";
import { WindowDrafts } from "./window-drafts.ts";

let folder: string;
let desktop: FakeShell;
let windows: OpenWindows;
let uid: string | undefined;
let drafts: WindowDrafts;
let clock: ManualClock;
let quitting: boolean;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-drafts-"));
  desktop = fakeShell();
  windows = new OpenWindows();
  uid = "ada";
  quitting = false;
  clock = new ManualClock();
  drafts = new WindowDrafts({
    store: new DraftStore(folder),
    account: () => uid,
    windows,
    createWindow: async (window) => openWindow(window.drafts),
    restoreAttachments: (chat, attachments) =>
      chat === chatId
        ? Promise.resolve(attachments.map((each) => ({ ...each, size: 2, unavailable: false })))
        : undefined,
    isGiven: (chat, { id }) => chat === cloudChatId && id === "given",
    isQuitting: () => quitting,
    clock,
  });
});
afterEach(() => rmSync(folder, { recursive: true }));

const openWindow = (drafts: DraftOptions): OpenWindow =>
  addDrawn(windows, { window: desktop.openWindow(), drafts });

const chatId = "0f0e0d0c-0000-4000-8000-000000000001";

const cloudChatId = "0f0e0d0c-0000-4000-8000-000000000002";

const newKey = "work:new";
const chatKey = `work:${chatId}`;

const entry = (key: string, draft: string): DraftEntry => ({
  key,
  module: "work",
  agent: "zundra",
  selected: key === newKey ? null : chatId,
  stagedChatId: null,
  draft,
  attachments: [{ id: "a", name: "a.txt", path: "/a.txt", kind: "file", size: 1 }],
  projectId: null,
  config: { model: "", effort: "medium", permission: "ask", scope: "scratch", cwd: null },
});

/** An edit after which there are these drafts, of which some are sent along. */
const edit = (keys: readonly string[], ...changed: DraftEntry[]): DraftChanges => ({
  currentKey: keys[0] ?? "",
  keys,
  changed,
  knownAttachmentIds: ["a"],
});

test("a closed window's drafts come back where they are asked for, from the wanted one on", async () => {
  const first = openWindow({ latest: true });
  expect(await drafts.load(first)).toBeNull();
  const saved = drafts.save(
    first,
    edit([newKey, chatKey], entry(newKey, "1"), entry(chatKey, "2")),
  );
  const key = chatKey;
  const owner = drafts.list()[0]?.owner ?? "";
  await saved;

  await drafts.open(owner, key);
  expect(desktop.windows[0]?.contents.received("app:restore-draft")).toEqual([[key]]);
  first.window.close();
  await drafts.open(owner, key);
  const [open] = windows.all;
  if (!open) throw new Error("No window was opened.");
  const loaded = await drafts.load(open);
  expect(loaded?.currentKey).toBe(key);
  const files = loaded?.entries.map(({ key, attachments }) => [key, attachments[0]]);
  expect(files).toEqual([
    // Nobody knows to which chat it belongs.
    [newKey, expect.objectContaining({ size: 1, unavailable: true })],
    [chatKey, expect.objectContaining({ size: 2, unavailable: false })],
  ]);
  await expect(drafts.open(owner, "work:none")).rejects.toThrow("This saved draft is unavailable.");
});

test("what a closed window has left for a chat is there for the others until one takes it", async () => {
  const [first, second] = [openWindow({ latest: true }), openWindow({ latest: true })];
  await drafts.load(first);
  await drafts.load(second);
  void drafts.save(second, edit([newKey, chatKey], entry(newKey, "1"), entry(chatKey, "2")));
  expect(await drafts.left(chatId)).toBeNull();
  second.window.close();
  const left = await drafts.left(chatId);
  expect(left?.entry).toMatchObject({ draft: "2", attachments: [{ unavailable: false }] });
  drafts.taken(left?.owner ?? "", chatKey);
  expect(await drafts.left(chatId)).toBeNull();
  expect(onDisk()).toEqual(["1"]);
});

test("files of a chat in the cloud are there when they lie with it or may still be used from here", async () => {
  const window = openWindow({ latest: true });
  await drafts.load(window);
  const files = [
    ["given", `zundra-local-context:${cloudChatId}`],
    ["lost", `zundra-local-context:${chatId}`],
    ["sent", `zundra-attachment:${cloudChatId}`],
  ].map(([id = "", path = ""]) => ({ id, name: "a.txt", path, kind: "file" as const, size: 1 }));
  const key = `work:${cloudChatId}`;
  const draft = { ...entry(key, "1"), selected: cloudChatId, attachments: files };
  quitting = true;
  await drafts.save(window, {
    ...edit([key], draft),
    knownAttachmentIds: files.map(({ id }) => id),
  });
  const loaded = await drafts.load(window);
  const unavailable = loaded?.entries[0]?.attachments.filter((each) => each.unavailable);
  expect(unavailable?.map(({ id }) => id)).toEqual(["lost"]);
});

test("what couldn't be written is written later, also when its account has gone", async () => {
  const window = openWindow({ latest: true });
  await drafts.load(window);
  rmSync(folder, { recursive: true });
  writeFileSync(folder, "");
  const saved = drafts.save(window, edit([newKey], entry(newKey, "secret")));
  drafts.flush();
  await expect(saved).rejects.toBeInstanceOf(Error);
  uid = "eve";
  rmSync(folder);
  mkdirSync(folder);
  await drafts.load(window);
  uid = "ada";
  expect((await drafts.load(window))?.entries[0]?.draft).toBe("secret");
});

test("nobody sees or changes another account's drafts, not even in the same window", async () => {
  const window = openWindow({ latest: true });
  const save = (text: string) => drafts.save(window, edit([newKey], entry(newKey, text)));
  await drafts.load(window);
  const secret = save("secret");
  uid = "eve";
  await expect(save("mine")).rejects.toThrow("no drafts of this account");
  expect([await drafts.load(window), drafts.list()]).toEqual([null, []]);
  await secret;
  const mine = save("mine");
  uid = "ada";
  expect((await drafts.load(window))?.entries[0]?.draft).toBe("secret");
  await mine;
  uid = undefined;
  await expect(drafts.load(window)).rejects.toThrow("Saved drafts are unavailable.");
});

const onDisk = () => new DraftStore(folder).list("ada").map(({ text }) => text);

test("edits go to the disk together, and at once when the window or the program ends", async () => {
  const window = openWindow({ latest: true });
  await drafts.load(window);
  const edits = [
    drafts.save(window, edit([newKey, chatKey], entry(newKey, "a"), entry(chatKey, "b"))),
    drafts.save(window, edit([newKey, chatKey], entry(newKey, "ab"))),
  ];
  expect(onDisk()).toEqual([]);
  await clock.pass(500);
  await Promise.all(edits);
  expect(onDisk()).toEqual(["ab", "b"]);

  const last = drafts.save(window, edit([chatKey]));
  window.window.close();
  await last;
  expect(onDisk()).toEqual(["b"]);

  const next = openWindow({ latest: true });
  await drafts.load(next);
  quitting = true;
  await drafts.save(next, edit([chatKey], entry(chatKey, "bc")));
  expect(onDisk()).toEqual(["bc"]);
});

test("an edit that can't be saved is told, and the page then sends everything", async () => {
  const window = openWindow({ latest: true });
  await drafts.load(window);
  quitting = true;
  await expect(drafts.save(window, edit([newKey]))).rejects.toThrow("never came here");
  const wrong = { ...entry(newKey, "a"), agent: "nobody" } as unknown as DraftEntry;
  expect(await drafts.save(window, edit([newKey], wrong))).toMatchObject([{ part: "draft" }]);
  await drafts.save(window, edit([newKey], entry(newKey, "a")));
  expect(drafts.list()).toHaveLength(1);
});

test("what stands in other fields is kept, too, until it is done with", async () => {
  const window = openWindow({ latest: true });
  await drafts.load(window);
  quitting = true;
  const save = async (fields: DraftChanges["fields"]) => {
    await drafts.save(window, { ...edit([]), fields });
    return new DraftStore(folder).load("ada", new DraftStore(folder).claim("ada", true))?.fields;
  };
  expect(await save({ a: '"one"', b: '"two"' })).toEqual({ a: '"one"', b: '"two"' });
  expect(await save({ a: null, c: '"three"' })).toEqual({ b: '"two"', c: '"three"' });
});
