import type { ChatRecord } from "@zundra/protocol/records/chat";
import { expect, test } from "vitest";
import { enterNamespace, threadSessions } from "./thread-sessions.ts";

const newChat = () =>
  ({ id: "chat", threadId: null, turns: [{ id: "1" }, { id: "2" }] }) as unknown as ChatRecord;

test("each version of the tool finds the thread again that it had, and what that has seen", () => {
  const chat = newChat();
  let namespace = "legacy";
  const binding = () => ({ namespace, provider: "openai" as const, version: "1.0.0" });
  const sessions = threadSessions("codex", binding);
  const enter = (next: string) => {
    namespace = next;
    enterNamespace(chat, "codex", next);
    return sessions.find(chat, {});
  };
  expect(enter("legacy")).toBeUndefined();
  sessions.bind(chat, chat.turns[0]!, { sessionId: "old" });
  sessions.seen(chat, chat.turns[0]!);
  expect(chat.turns[0]).toMatchObject({ usageSession: "old", firstInSession: true });

  expect(enter("2.0.0")).toBeUndefined();
  sessions.bind(chat, chat.turns[1]!, { sessionId: "new" });
  sessions.seen(chat, chat.turns[1]!);
  expect(enter("legacy")).toEqual({ sessionId: "old", seenTurns: 1 });
  expect(enter("2.0.0")).toEqual({ sessionId: "new", seenTurns: 2 });
});

test("a thread of unknown origin is left as it is", () => {
  const chat = { ...newChat(), threadId: "thread", threadNamespace: "1.2" };
  expect(() => enterNamespace(chat, "zundra", "legacy")).toThrow("was preserved");
  expect(chat).toMatchObject({ threadId: "thread", threadNamespace: "1.2" });
});
