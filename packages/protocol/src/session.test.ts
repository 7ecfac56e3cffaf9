import { describe, expect, it } from "vitest";
import {
  normalizeNativeTokenUsage,
  presentSessionResult,
  serverMessage,
  sessionDocument,
  sessionTurn,
  settleSessionSelection,
  turnSubmission,
} from "./session.ts";
import type { SessionSummary } from "./session.ts";

const time = "2026-01-01T00:00:00Z";
const selection = { agent: "codex", model: "auto", effort: "high", permission: "edit" } as const;
const chat: SessionSummary = {
  ...selection,
  scope: "scratch",
  workspaceId: "ws",
  id: "chat",
  title: "Title",
  status: "idle",
  createdAt: time,
  updatedAt: time,
  archived: false,
  pinned: false,
  unread: false,
  turnCount: 1,
};
const turn = (id: string, more = {}) => ({
  id,
  status: "completed",
  items: [{ id: "i", type: "mcpToolCall", arguments: { a: 1 } }],
  agent: "codex",
  model: "auto",
  effort: "high",
  startedAt: time,
  ...more,
});

const isMessage = (message: object) => serverMessage.safeParse(message).success;

describe("a message of the service", () => {
  const frame = { type: "session.event", seq: 1, chatId: "chat", at: time };
  const request = { id: "r", chatId: "chat", method: "approve" };

  it.each([
    ["an event", { ...frame, event: { kind: "session.updated", chat } }, true],
    [
      "an event before the first",
      { ...frame, seq: 0, event: { kind: "session.updated", chat } },
      false,
    ],
    [
      "another chat's summary",
      { ...frame, chatId: "b", event: { kind: "session.updated", chat } },
      false,
    ],
    [
      "another chat's request",
      { ...frame, chatId: "b", event: { kind: "request.opened", request } },
      false,
    ],
    [
      "another chat's snapshot",
      {
        type: "session.snapshot",
        chatId: "b",
        snapshot: { seq: 0, chat, turns: [], requests: [] },
      },
      false,
    ],
    ["no answer to a ticket", { type: "session.authenticated" }, true],
  ])("may be %s", (_name, message, expected) => {
    expect(isMessage(message)).toBe(expected);
  });

  it.each([
    ["turn:chat:t:failed", { kind: "failed", turnId: "t" }, { key: "feedback.turn.done" }, true],
    ["turn:chat:t:completed", { kind: "failed", turnId: "t" }, { text: "Done" }, false],
    ["request:r", { kind: "question", requestId: "r" }, { text: "Done" }, true],
    ["r", { kind: "question", requestId: "r" }, { text: "Done" }, false],
    ["request:r", { kind: "question", requestId: "r" }, { key: "settings.x" }, false],
  ])("may be the notice %s of %j", (id, target, body, expected) => {
    const notice = { id, target: { chatId: "chat", ...target }, body };
    expect(isMessage({ type: "attention.notice", notice })).toBe(expected);
  });
});

it("drops what it doesn't know of a summary and keeps all of an item", () => {
  const document = { seq: 0, chat: { ...chat, secret: 1 }, turns: [turn("t")], requests: [] };
  const parsed = sessionDocument.parse(document);
  expect(parsed.chat).toEqual(chat);
  expect(parsed.turns[0]?.items[0]).toEqual({ id: "i", type: "mcpToolCall", arguments: { a: 1 } });
});

it("refuses documents with repeated turns or requests of other chats", () => {
  const document = { seq: 0, chat, turns: [turn("t"), turn("t")], requests: [] };
  const request = { id: "r", chatId: "b", method: "approve" };
  expect(sessionDocument.safeParse(document).success).toBe(false);
  expect(sessionDocument.safeParse({ ...document, turns: [], requests: [request] }).success).toBe(
    false,
  );
});

const marks = (reactions: number, devices: number) =>
  turn("t", {
    reactions: Array.from({ length: reactions }, () => ({ emoji: "👍", at: time })),
    touchedDevices: Array(devices).fill("d"),
  });

it("limits the marks of a turn", () => {
  expect(sessionTurn.parse(marks(12, 16)).reactions?.[0]?.by).toBe("user");
  expect(sessionTurn.safeParse(marks(13, 0)).success).toBe(false);
  expect(sessionTurn.safeParse(marks(0, 17)).success).toBe(false);
});

it.each([
  ["blank text alone", { text: " \n" }, false],
  ["an attachment without text", { text: " ", attachmentIds: ["a"] }, true],
  ["too many attachments", { attachmentIds: Array(101).fill("a") }, false],
  ["the longest text", { text: "a".repeat(2_000_000) }, true],
  ["a longer text", { text: "a".repeat(2_000_001) }, false],
])("a submission with %s: %s", (_name, more, expected) => {
  const submission = { clientMessageId: "m", text: "Hi", attachmentIds: [], selection, ...more };
  expect(turnSubmission.safeParse(submission).success).toBe(expected);
});

it("applies what was chosen during a turn once the turn is over", () => {
  const waiting = { ...chat, status: "running", pendingSelection: { model: "new" } } as const;
  const idle = { ...waiting, status: "idle" } as const;
  expect(settleSessionSelection(waiting)).toBe(waiting);
  expect(settleSessionSelection(idle)).toEqual({ ...chat, model: "new" });
  expect(presentSessionResult({ chats: [waiting], more: false })).toEqual({
    chats: [{ ...chat, status: "running", model: "new" }],
    more: false,
  });
  expect(presentSessionResult({ chat: idle, seq: 1 })).toEqual({
    chat: { ...chat, model: "new" },
    seq: 1,
  });
  expect(presentSessionResult(null)).toBeNull();
  expect(presentSessionResult({ chats: [null] })).toEqual({ chats: [null] });
});

it.each([
  [{ cacheWriteInputTokens: 5 }, { cacheCreationInputTokens: 5 }],
  [{ inputTokens: -1 }, undefined],
  [{ inputTokens: 1.5, modelContextWindow: 9 }, { modelContextWindow: 9 }],
  [{ total: { outputTokens: 3 }, last: {} }, { total: { outputTokens: 3 } }],
  [[1], undefined],
])("reads the use of tokens from %j", (value, expected) => {
  expect(normalizeNativeTokenUsage(value)).toEqual(expected);
});
