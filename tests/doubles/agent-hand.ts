import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";

/** What becomes of what a page does. "refused": nothing was done. "lost": it was done, but the page hears of a failure. */
export type Fate = "refused" | "lost";

/** What a page does with chats, wherever they are kept. */
export type PageAction =
  | "list"
  | "get"
  | "create"
  | "update"
  | "delete"
  | "send"
  | "interrupt"
  | "steer"
  | "answer"
  | "queue"
  | "unqueue"
  | "action";

interface KeptTurn {
  id: string;
  status: string;
  feedback?: string | undefined;
  items: readonly { text?: string | undefined; displayText?: string | undefined }[];
}

/** Plays the agent, and the user at other windows, in chats that the program or the workspace service keeps. */
export interface AgentHand {
  /** What the user said, by request. */
  readonly answers: ReadonlyMap<string, unknown>;
  add(fields?: {
    id?: string;
    title?: string;
    pinned?: boolean;
    unread?: boolean;
    createdAt?: string;
    updatedAt?: string;
    turns?: TurnRecord[];
  }): { id: string };
  get(chatId: string): { title: string; status: string; turns: readonly KeptTurn[] };
  remove(chatId: string): void;
  send(chatId: string, message: { text: string; clientMessageId?: string }): unknown;
  item(chatId: string, item: Partial<TurnItem> & Pick<TurnItem, "type">): { id: string };
  grow(chatId: string, item: { id: string }, text: string): void;
  say(chatId: string, ...pieces: string[]): unknown;
  ask(chatId: string, method: string, params?: PendingRequest["params"]): { id: string };
  end(chatId: string, status?: "completed" | "failed" | "interrupted", error?: string): void;
  interrupt(chatId: string): void;
}

/** What the user wrote in each turn. */
export const textsOf = (turns: readonly KeptTurn[] = []) =>
  turns.map(({ items }) => items[0]?.displayText ?? items[0]?.text);
