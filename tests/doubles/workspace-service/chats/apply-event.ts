import { mergeToolItem, settleItemStatuses } from "@zundra/protocol/item-status";
import {
  settleSessionSelection,
  type SessionDocument,
  type SessionEvent,
  type SessionTurn,
} from "@zundra/protocol/session";

type Item = SessionTurn["items"][number];
type Settling = Item & { status?: string };
type Changes = Partial<SessionDocument>;

export const isAtWork = ({ status }: { status: string }) =>
  ["running", "starting", "inProgress", "waiting"].includes(status);

/**
 * A chat after an event. The service's own chats change in no other way, so whoever applies all
 * events has what the service has.
 */
export function applyEvent(
  document: SessionDocument,
  event: SessionEvent,
  at: string,
): SessionDocument {
  const changed = { ...document, ...changesOf(document, event) };
  const chat = settleSessionSelection({ ...changed.chat, updatedAt: at });
  return { ...changed, chat, seq: document.seq + 1 };
}

function changesOf(document: SessionDocument, event: SessionEvent): Changes {
  const { requests } = document;
  switch (event.kind) {
    case "session.updated":
      return { chat: event.chat };
    case "turn.updated":
      return withTurn(document, event.turn);
    case "turn.item":
      return withItem(document, event.turnId, event.item.id, (known) => merged(known, event.item));
    case "turn.delta":
      return withItem(document, event.turnId, event.itemId, (known) => {
        if (typeof known?.text !== "string") throw new Error("Only a text can grow.");
        return { ...known, text: known.text + event.text };
      });
    case "request.opened":
      return { requests: [...without(requests, event.request.id), event.request] };
    default:
      return { requests: without(requests, event.requestId) };
  }
}

const without = <Record extends { id: string }>(records: readonly Record[], id: string) =>
  records.filter((record) => record.id !== id);

function withTurn({ chat, turns }: SessionDocument, given: SessionTurn): Changes {
  const items = given.items.map((item) => settleItemStatuses(item, given.status));
  const turn = { ...given, items };
  const isKnown = turns.some(({ id }) => id === turn.id);
  const next = isKnown ? turns.map((one) => (one.id === turn.id ? turn : one)) : [...turns, turn];
  return { turns: next, chat: { ...chat, turnCount: next.length, status: chatStatus(turn) } };
}

function chatStatus({ status }: SessionTurn): SessionDocument["chat"]["status"] {
  if (status === "waiting") return "waiting";
  if (status === "failed") return "error";
  return status === "starting" || status === "inProgress" ? "running" : "idle";
}

function withItem(
  { turns }: SessionDocument,
  turnId: string,
  itemId: string,
  change: (known: Item | undefined) => Item,
): Changes {
  const turn = turns.find(({ id }) => id === turnId);
  if (!turn || !isAtWork(turn)) throw new Error("This turn is over.");
  const known = turn.items.find(({ id }) => id === itemId);
  const item = change(known);
  const items = known
    ? turn.items.map((one) => (one === known ? item : one))
    : [...turn.items, item];
  return { turns: turns.map((one) => (one === turn ? { ...turn, items } : one)) };
}

/** No field goes away, what has ended stays ended, and questions that were answered stay so. */
function merged(known: Item | undefined, next: Item): Item {
  if (!known) return next;
  const isSame = known.type === next.type && (known.callId ?? next.callId) === next.callId;
  const keeps = isSame && isAnswered(known.questions) && !isAnswered(next.questions);
  const whole = mergeToolItem(known as Settling, next as Settling) as Item;
  return keeps ? { ...whole, questions: known.questions } : whole;
}

const isAnswered = (questions: unknown) =>
  Array.isArray(questions) &&
  questions.some((one: { skipped?: boolean; answers?: unknown[] }) => {
    return one.skipped || (one.answers?.length ?? 0) > 0;
  });
