import type { SessionDocument, SessionEvent, SessionTurn } from "@zundra/protocol/session";
import { expect, test } from "vitest";
import { summary } from "../../../tests/doubles/workspace-service/plain-client.ts";
import { applySessionEvent } from "./apply-session-event.ts";

type Item = SessionTurn["items"][number];
const at = "2027-01-01T00:00:00.000Z";

const turn = (items: Item[] = [], changes: Partial<SessionTurn> = {}): SessionTurn => ({
  id: "turn",
  status: "inProgress",
  items,
  agent: "zundra",
  model: "auto",
  effort: "high",
  startedAt: at,
  ...changes,
});
const chat = summary("chat") as SessionDocument["chat"];
const document = (...turns: SessionTurn[]): SessionDocument => ({
  seq: 4,
  chat: { ...chat, status: "running", pendingSelection: { model: "next" } },
  turns,
  requests: [
    { id: "one", chatId: "chat", method: "ask" },
    { id: "two", chatId: "chat", method: "ask" },
  ],
});
const apply = (held: SessionDocument, event: SessionEvent, seq = 5, chatId = "chat") =>
  applySessionEvent(held, { type: "session.event", seq, chatId, at, event });
const itemAfter = (held: Item, item: Item) =>
  apply(document(turn([held])), { kind: "turn.item", turnId: "turn", item }).turns[0]?.items[0];

const delta = { kind: "turn.delta", turnId: "turn", itemId: "a", text: "!" } as const;

test.for<[string, SessionDocument, SessionEvent, number?, string?]>([
  ["Session cursor mismatch", document(), { kind: "request.closed", requestId: "one" }, 4],
  ["Session cursor mismatch", document(), { kind: "request.closed", requestId: "one" }, 6],
  ["Session cursor mismatch", document(), { kind: "request.closed", requestId: "one" }, 5, "b"],
  ["Missing active turn", document(turn([], { status: "completed" })), delta],
  ["Missing text item", document(turn([{ id: "a", type: "toolCall" }])), delta],
  ["Missing text item", document(turn()), delta],
])("%s", ([message, held, event, seq, chatId]) => {
  expect(() => apply(held, event, seq, chatId)).toThrow(message);
});

test("a turn grows, ends, and lets what was chosen meanwhile hold", () => {
  const said = { id: "a", type: "agentMessage", text: "Hi" };
  const works = { id: "b", type: "toolCall", status: "inProgress" };
  const asked = { id: "c", type: "userMessage", status: "inProgress" };
  const held = document(turn([], { id: "old", status: "completed" }), turn([said, works, asked]));
  const grown = apply(held, delta);
  expect(grown.turns[1]?.items[0]?.text).toBe("Hi!");
  expect(grown.chat).toMatchObject({ status: "running", pendingSelection: { model: "next" } });
  // What didn't change stays the same object, so that nothing is drawn again for it.
  expect(grown.turns[0]).toBe(held.turns[0]);
  expect(held.turns[1]?.items[0]?.text).toBe("Hi");

  for (const [status, itemStatus, chatStatus] of [
    ["failed", "failed", "error"],
    ["completed", "interrupted", "idle"],
  ] as const) {
    const ended = apply(held, { kind: "turn.updated", turn: turn([works, asked], { status }) });
    expect(ended.turns[1]?.items.map((item) => item.status)).toEqual([itemStatus, "inProgress"]);
    expect(ended.chat).toMatchObject({ status: chatStatus, turnCount: 2, model: "next" });
    expect(ended.chat.pendingSelection).toBeUndefined();
    expect([ended.seq, ended.chat.updatedAt]).toEqual([5, at]);
  }
});

test("what is known of an item isn't taken back", () => {
  const question = { id: "a", type: "question", callId: "1" };
  const answered = [{ answers: ["Yes"] }];
  expect(
    itemAfter(
      { ...question, status: "completed", questions: answered },
      { ...question, status: "inProgress", questions: [{ answers: [] }], more: 1 },
    ),
  ).toEqual({ ...question, status: "completed", questions: answered, more: 1 });
  const other = { ...question, callId: "2", questions: [] };
  expect(itemAfter({ ...question, questions: answered }, other)).toEqual(other);
});

test("a request that comes again moves to the end", () => {
  const request = { id: "one", chatId: "chat", method: "again" };
  const { requests } = apply(document(), { kind: "request.opened", request });
  expect(requests.map(({ method }) => method)).toEqual(["ask", "again"]);
});
