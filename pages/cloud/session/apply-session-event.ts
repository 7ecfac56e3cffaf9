import { mergeToolItem, settleItemStatuses } from "@zundra/protocol/item-status";
import {
  settleSessionSelection,
  type ServerMessage,
  type SessionDocument,
  type SessionEvent,
  type SessionRequest,
  type SessionSummary,
  type SessionTurn,
} from "@zundra/protocol/session";
import { recordsIn } from "@zundra/protocol/values";

export type SessionFrame = Extract<ServerMessage, { type: "session.event" }>;
type Item = SessionTurn["items"][number];

/** The chat after the next event of its stream. Fails when the event doesn't fit what is held. */
export function applySessionEvent(
  document: SessionDocument,
  { chatId, seq, at, event }: SessionFrame,
): SessionDocument {
  if (chatId !== document.chat.id || seq !== document.seq + 1) {
    throw new Error("Session cursor mismatch");
  }
  const next = { ...document, ...changesBy(document, event) };
  return { ...next, seq, chat: settleSessionSelection({ ...next.chat, updatedAt: at }) };
}

function changesBy(document: SessionDocument, event: SessionEvent): Partial<SessionDocument> {
  switch (event.kind) {
    case "session.updated":
      return { chat: event.chat };
    case "turn.updated":
      return withTurn(document, event.turn);
    case "turn.item":
      return withItem(document, event.turnId, event.item.id, (held) =>
        held ? mergeItem(held, event.item) : event.item,
      );
    case "turn.delta":
      return withItem(document, event.turnId, event.itemId, (held) => {
        if (typeof held?.text !== "string") throw new Error("Missing text item");
        return { ...held, text: held.text + event.text };
      });
    case "request.opened":
      return { requests: [...without(document.requests, event.request.id), event.request] };
    default:
      return { requests: without(document.requests, event.requestId) };
  }
}

const without = (requests: readonly SessionRequest[], id: string) =>
  requests.filter((request) => request.id !== id);

const chatStatuses: Partial<Record<SessionTurn["status"], SessionSummary["status"]>> = {
  starting: "running",
  inProgress: "running",
  waiting: "waiting",
  failed: "error",
};

function withTurn({ chat, turns: held }: SessionDocument, given: SessionTurn) {
  const turn = {
    ...given,
    items: given.items.map((item) => settleItemStatuses(item, given.status)),
  };
  const index = held.findIndex(({ id }) => id === turn.id);
  const turns = index === -1 ? [...held, turn] : held.with(index, turn);
  const status = chatStatuses[turn.status] ?? "idle";
  return { turns, chat: { ...chat, turnCount: turns.length, status } };
}

function withItem(
  { turns }: SessionDocument,
  turnId: string,
  itemId: string,
  change: (held: Item | undefined) => Item,
) {
  // What streams in is nearly always at the end.
  const turnIndex = turns.findLastIndex(({ id }) => id === turnId);
  const turn = turns[turnIndex];
  if (!turn || !["starting", "inProgress", "waiting"].includes(turn.status)) {
    throw new Error("Missing active turn");
  }
  const index = turn.items.findLastIndex(({ id }) => id === itemId);
  const item = change(turn.items[index]);
  const items = index === -1 ? [...turn.items, item] : turn.items.with(index, item);
  return { turns: turns.with(turnIndex, { ...turn, items }) };
}

/** Answers that were given stay with their questions, and what has ended doesn't begin again. */
function mergeItem(held: Item, next: Item): Item {
  const isSameCall =
    held.type === next.type && (!held.callId || !next.callId || held.callId === next.callId);
  const keepsAnswers = isSameCall && hasAnswers(held.questions) && !hasAnswers(next.questions);
  const merged = mergeToolItem<Item & { status?: string }>(held, next);
  return keepsAnswers ? { ...merged, questions: held.questions } : merged;
}

const hasAnswers = (questions: unknown) =>
  recordsIn(questions).some(
    ({ skipped, answers }) => Boolean(skipped) || (Array.isArray(answers) && answers.length > 0),
  );
