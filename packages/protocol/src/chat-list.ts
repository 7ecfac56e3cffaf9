import type { ChatFolder } from "./paths.ts";

type Text = string | null | undefined;

/** What of a turn tells when it last moved. */
export interface TurnTimes {
  status?: Text;
  startedAt?: Text;
  completedAt?: Text;
}

/** What of a chat decides its place in a list. */
export interface ListedChat extends ChatFolder {
  id: string;
  title?: Text;
  status?: Text;
  archived?: boolean | undefined;
  pinned?: boolean | undefined;
  createdAt?: Text;
  updatedAt?: Text;
  lastTurnActivityAt?: Text;
  turns?: readonly TurnTimes[] | undefined;
}

const botChatId = /^bot(?:chat|run)_[0-9a-f]{32}$/;

/** Whether this is the conversation with an assistant, or one of its runs. */
export function isBotChatId(id: unknown): boolean {
  // Asked of thousands of chats at once, of which few even begin like that.
  return typeof id === "string" && id.startsWith("bot") && botChatId.test(id);
}

export function moduleForChat(chat: Pick<ListedChat, "id" | "module" | "scope">): "work" | "code" {
  if (isBotChatId(chat.id)) return "work";
  if (chat.module === "work" || chat.module === "code") return chat.module;
  return chat.scope === "folder" ? "code" : "work";
}

export function isChatActive(chat: { status?: Text }): boolean {
  return chat.status === "running" || chat.status === "waiting";
}

/** The entries of a list, such as schedules, that belong to one chat. */
export function itemsForChat<Item extends { chatId?: Text }>(
  items: readonly Item[] | null | undefined,
  chatId: Text,
): Item[] {
  return chatId ? (items ?? []).filter((item) => item.chatId === chatId) : [];
}

export function turnActivityTime(turn: TurnTimes | undefined): Text {
  const isOver = ["completed", "failed", "interrupted"].includes(turn?.status ?? "");
  return isOver ? turn?.completedAt : turn?.startedAt;
}

export function chatActivityTime(chat: ListedChat): string {
  return (
    turnActivityTime(chat.turns?.at(-1)) ||
    chat.lastTurnActivityAt ||
    (isChatActive(chat) ? chat.createdAt : chat.updatedAt) ||
    chat.createdAt ||
    ""
  );
}

/** Milliseconds; before everything else when the text is no time. */
export function timeValue(text: Text): number {
  const time = Date.parse(text ?? "");
  return Number.isNaN(time) ? -Infinity : time;
}

/** For sorting; unlike a difference it also orders infinite values. */
export const ascending = (a: number, b: number) => (a === b ? 0 : a < b ? -1 : 1);

/** Newest activity first. Each time is read once, since there may be thousands. */
export function sortedByActivity<Item>(
  items: readonly Item[],
  chatOf: (item: Item) => ListedChat,
): Item[] {
  return items
    .map((item) => {
      const chat = chatOf(item);
      return { item, id: chat.id, time: timeValue(chatActivityTime(chat)) };
    })
    .toSorted((a, b) => ascending(b.time, a.time) || a.id.localeCompare(b.id))
    .map(({ item }) => item);
}

interface ScheduledTurn {
  id: string;
  scheduleTaskId?: Text;
  scheduleRunId?: Text;
}

/** The turn that a run of a schedule made. */
export function scheduleRunTurn<Turn extends ScheduledTurn>(
  turns: readonly Turn[],
  taskId: string,
  run: { id: string; turnId?: Text },
): Turn | undefined {
  const marked = turns.find(
    (turn) => turn.scheduleTaskId === taskId && turn.scheduleRunId === run.id,
  );
  if (marked || !run.turnId) return marked;
  return turns.find(
    ({ id, scheduleTaskId, scheduleRunId }) =>
      id === run.turnId &&
      (scheduleTaskId ?? taskId) === taskId &&
      (scheduleRunId ?? run.id) === run.id,
  );
}
