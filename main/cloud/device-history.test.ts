import type { ChatRecord } from "@zundra/protocol/records/chat";
import { expect, test } from "vitest";
import { visibleDeviceHistory } from "./device-history.ts";

const at = "2026-01-01T10:00:00.000Z";
const said = (type: string, text: string) => ({ id: type, type, text });

function chatOf(turn: object = {}, fields: object = {}): ChatRecord {
  const items = [
    said("userMessage", "Where?"),
    said("commandExecution", "ls"),
    said("agentMessage", "Here."),
  ];
  const turns = [
    { id: "t1", status: "interrupted", startedAt: at, items, ...turn },
    { id: "t2", status: "odd", startedAt: at, items: [said("commandExecution", "ls")] },
  ];
  const chat = { id: "c1", title: "Harbour", createdAt: at, agent: "antigravity", status: "idle" };
  return { ...chat, turns, ...fields } as unknown as ChatRecord;
}

test("only what was said travels, always in the same form", () => {
  const who = { agent: "zundra", model: "", effort: "auto" };
  const expected = {
    version: 1,
    source: "6660460f35434495a311d398fa8d29cc0150941d761c62d253a250e11042d23a",
    title: "Harbour",
    createdAt: at,
    ...who,
    permission: "ask",
    turns: [
      {
        status: "interrupted",
        startedAt: at,
        ...who,
        messages: [
          { type: "userMessage", text: "Where?" },
          { type: "agentMessage", text: "Here." },
        ],
      },
    ],
  };
  expect(JSON.stringify(visibleDeviceHistory(chatOf()))).toBe(JSON.stringify(expected));
});

const long = (bytes: number) => ({ items: [said("agentMessage", "a".repeat(bytes))] });

test.each<[string, ChatRecord]>([
  ["Finish the active turn before copying this chat.", chatOf({}, { status: "waiting" })],
  ["Finish the active turn before copying this chat.", chatOf({ status: "inProgress" })],
  ["This device chat contains an unresolved turn.", chatOf({ status: "odd" })],
  ["This chat is too large for a single history transfer.", chatOf(long(8 * 1024 * 1024))],
])("%s", (problem, chat) => {
  expect(() => visibleDeviceHistory(chat)).toThrow(problem);
});
