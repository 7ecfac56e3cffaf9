import type { Preferences } from "@zundra/protocol/records/preferences";
import type { AttentionNotice } from "@zundra/protocol/session";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { OpenWindows } from "../open-windows.ts";
import { ChatStore } from "../workbench/chats/chat-store.ts";
import { createAttention } from "./attention.ts";
import { UnreadMarks } from "./unread-marks.ts";

let folder: string;
let chats: ChatStore;
let windows: OpenWindows;
let marks: UnreadMarks;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-unread-"));
  chats = new ChatStore(folder, { onProblem: (error) => expect.unreachable(String(error)) });
  windows = new OpenWindows();
  const summaryOf = (chatId: string) => chats.summaries(true).find(({ id }) => id === chatId);
  marks = new UnreadMarks({ chats, summaryOf, windows });
});
afterEach(async () => {
  await chats.stop();
  rmSync(folder, { recursive: true });
});

const on = {
  desktopNotifications: true,
  desktopNotificationApproval: true,
  desktopNotificationPreviews: true,
};

function noticesWith(preferences: Partial<Preferences>, isQuitting = false): AttentionNotice[] {
  const shown: AttentionNotice[] = [];
  const chat = chats.create({});
  createAttention({
    windows,
    marks,
    preferences: () => preferences as Preferences,
    isQuitting: () => isQuitting,
    notifications: { show: (notice) => void shown.push(notice) },
  }).handle({ type: "request", request: { id: "r", chatId: chat.id, method: "ask", params: {} } });
  expect(chats.get(chat.id).unread).toBe(true);
  return shown;
}

test.each([
  ["a user who wants it", on, false, 1],
  ["a user who wants no notices", { ...on, desktopNotifications: false }, false, 0],
  ["a user who wants none of this kind", { ...on, desktopNotificationApproval: false }, false, 0],
  ["nobody while the program ends", on, true, 0],
])("a request is told to %s, and marks its chat", (_name, preferences, isQuitting, count) => {
  const notices = noticesWith(preferences, isQuitting);
  expect(notices.map(({ chatTitle }) => chatTitle)).toEqual(Array(count).fill("New chat"));
});

test("a chat is read when the user comes to it, unless it is still at work", () => {
  const window = fakeShell().openWindow();
  const open = windows.add({ window });
  const chat = chats.create({});
  const { updatedAt } = chat;
  marks.markUnread(chat.id);
  chats.setFields(chat.id, { status: "running" }, false, false);
  open.chatId = chat.id;
  marks.seen(open);
  expect(chat.unread).toBe(true);

  chats.setFields(chat.id, { status: "idle" }, false, false);
  marks.seen(open);
  marks.seen(open);
  open.chatId = "of the cloud";
  marks.seen(open);
  expect(window.contents.received("workbench:event")).toMatchObject([
    [{ type: "chat-updated", chatId: chat.id, chat: { unread: false, updatedAt } }],
  ]);
});

test("an archived chat is never marked", () => {
  const chat = chats.create({});
  chats.setFields(chat.id, { archived: true });
  expect([marks.markUnread(chat.id), chat.unread]).toEqual([false, undefined]);
});
