import { expect, it } from "vitest";
import {
  chatActivityTime,
  isBotChatId,
  moduleForChat,
  scheduleRunTurn,
  sortedByActivity,
} from "./chat-list.ts";

const bot = `botrun_${"0a".repeat(16)}`;

it("knows the conversations of assistants by their ids", () => {
  expect([bot, `${bot}0`, bot.toUpperCase(), undefined].map(isBotChatId)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

it.each([
  [{ id: bot, module: "code" }, "work"],
  [{ id: "a", module: "work", scope: "folder" }, "work"],
  [{ id: "a", scope: "folder" }, "code"],
  [{ id: "a", module: "other" }, "work"],
])("%j belongs to the module %s", (chat, expected) => {
  expect(moduleForChat(chat)).toBe(expected);
});

it.each([
  [
    "the end of the last turn",
    { turns: [{ status: "failed", startedAt: "1", completedAt: "2" }] },
    "2",
  ],
  [
    "the start of a running turn",
    { turns: [{ status: "inProgress", startedAt: "1", completedAt: "2" }] },
    "1",
  ],
  ["what the list knows of its turns", { turns: [], lastTurnActivityAt: "3" }, "3"],
  ["its creation while it is active", { status: "waiting" }, "4"],
  ["its last change", {}, "5"],
])("a chat was last active at %s", (_name, chat, expected) => {
  expect(chatActivityTime({ id: "a", createdAt: "4", updatedAt: "5", ...chat })).toBe(expected);
});

it("orders chats by activity, then by id, those without a time last", () => {
  const chats = [
    { id: "d", updatedAt: "soon" },
    { id: "c" },
    { id: "b", updatedAt: "2026-01-01T00:00:00Z" },
    { id: "a", updatedAt: "2026-01-01T01:00:00+01:00" },
    { id: "e", updatedAt: "2026-01-02T00:00:00Z" },
  ];
  expect(sortedByActivity(chats, (chat) => chat).map(({ id }) => id)).toEqual([
    "e",
    "a",
    "b",
    "c",
    "d",
  ]);
});

it("finds the turn of a schedule's run by its marks, else by the turn that the run names", () => {
  const turns = [
    { id: "1", scheduleTaskId: "t", scheduleRunId: "old" },
    { id: "2" },
    { id: "3", scheduleTaskId: "t", scheduleRunId: "r" },
  ];
  expect(scheduleRunTurn(turns, "t", { id: "r", turnId: "2" })?.id).toBe("3");
  expect(scheduleRunTurn(turns, "t", { id: "s", turnId: "2" })?.id).toBe("2");
  expect(scheduleRunTurn(turns, "t", { id: "s", turnId: "1" })).toBeUndefined();
});
