import type { SessionPatch, SessionSummary, SessionTurn } from "@zundra/protocol/session";
import type { Account } from "../accounts/account.ts";
import { Refusal } from "../transport/refusal.ts";
import type { Chat } from "./chat.ts";

const selectionFields = [
  "agent",
  "model",
  "effort",
  "permission",
  "executionMode",
  "customAgent",
] as const;

/** Changes a chat field by field: the later request wins. */
export function changeChat(account: Account, chat: Chat, patch: SessionPatch): Chat {
  const { turnFeedback, turnBookmark, turnReaction, turnPin, ...fields } = patch;
  const changes: Partial<SessionSummary> = { ...fields };
  if (chat.running) {
    // What answers is another one only from the next turn on.
    const chosen = selectionFields.filter((name) => fields[name]);
    for (const name of chosen) delete changes[name];
    const pending = Object.fromEntries(chosen.map((name) => [name, fields[name]]));
    if (chosen.length > 0) {
      changes.pendingSelection = { ...chat.summary.pendingSelection, ...pending };
    }
  }
  if (changes.customAgent === "") {
    changes.customAgent = undefined;
    const pending = changes.pendingSelection ?? chat.summary.pendingSelection;
    if (pending) changes.pendingSelection = { ...pending, customAgent: undefined };
  }
  if (Object.keys(changes).length > 0) chat.update(changes);
  if (fields.unread === false) account.pages.tell({ type: "attention.dismiss", chatId: chat.id });
  const now = account.time.text();
  const mark = (turnId: string, change: (turn: SessionTurn) => Partial<SessionTurn>) => {
    const turn = chat.document.turns.find(({ id }) => id === turnId);
    if (!turn) throw new Refusal(404, "turn_not_found");
    chat.updateTurn(turnId, change(turn));
  };
  if (turnFeedback)
    mark(turnFeedback.turnId, () => ({ feedback: turnFeedback.feedback ?? undefined }));
  if (turnBookmark) mark(turnBookmark.turnId, () => ({ bookmarked: turnBookmark.bookmarked }));
  if (turnPin) mark(turnPin.turnId, () => ({ pinned: turnPin.pinned }));
  if (turnReaction) mark(turnReaction.turnId, (turn) => react(turn, turnReaction.emoji, now));
  return chat;
}

/** The same emoji again takes it away. */
function react({ reactions = [] }: SessionTurn, emoji: string | null, at: string) {
  const own = reactions.find(({ by }) => by === "user");
  const others = reactions.filter((reaction) => reaction !== own);
  const isNew = emoji !== null && own?.emoji !== emoji;
  return { reactions: isNew ? [...others, { emoji, by: "user" as const, at }] : others };
}

/** A new chat with the turns up to one, or the same chat cut off there. */
export function forkChat(
  account: Account,
  chat: Chat,
  { turnId, before, inPlace }: { turnId?: string; before?: boolean; inPlace?: boolean },
): Chat {
  if (chat.running) throw new Refusal(409, "session_busy");
  const { turns } = chat.document;
  const place = turnId ? turns.findIndex(({ id }) => id === turnId) : turns.length - 1;
  if (turnId && place < 0) throw new Refusal(404, "turn_not_found");
  const kept = turns.slice(0, before ? place : place + 1);
  if (inPlace) {
    chat.replace({ turns: kept });
    return chat;
  }
  const now = account.time.text();
  const own = { id: crypto.randomUUID(), createdAt: now, updatedAt: now };
  const branch = account.chats.add({ ...chat.summary, ...own, turns: kept });
  account.attachments.copy(chat.id, branch.id);
  return branch;
}
