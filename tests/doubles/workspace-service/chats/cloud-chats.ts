import { conversationTitleInput } from "@zundra/protocol/conversation-title";
import { settleItemStatuses } from "@zundra/protocol/item-status";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type {
  AttentionNotice,
  SessionConfig,
  SessionRequest,
  SessionSummary,
  SessionTurn,
} from "@zundra/protocol/session";
import { Refusal } from "../transport/refusal.ts";
import type { ServiceTime } from "../transport/service-time.ts";
import { Chat } from "./chat.ts";
import { ChatList } from "./chat-list.ts";
import type { PageLines } from "./page-lines.ts";

type Item = SessionTurn["items"][number];
type Target = AttentionNotice["target"];

/** A message on its way into a chat. */
export interface Message extends Partial<SessionTurn> {
  /** Nothing where a turn begins by itself. */
  text?: string;
  displayText?: string | undefined;
  /** Why the turn runs, where nobody wrote the message. */
  workflowKind?: string | undefined;
  attachments?: readonly object[];
}

/** Turns may be those of a chat that lives on a computer. */
interface GivenChat extends Partial<SessionSummary> {
  turns?: readonly (SessionTurn | TurnRecord)[];
}

export const untitled = "New chat";

/** An account's chats. Tests play the agent: a turn goes on until they `end` it. */
export class CloudChats {
  readonly list = new ChatList();
  /** What the user said, by request. */
  readonly answers = new Map<string, unknown>();
  readonly #askers = new Map<string, (answer: unknown) => void>();
  /** Told of each turn that has ended. Whoever comes first may begin the next one. */
  readonly onEnd: ((chat: Chat, ended: SessionTurn) => void)[] = [];
  /** Told of each chat that is gone, with all that hung on it. */
  readonly onRemove: ((chat: Chat) => void)[] = [];
  readonly #time: ServiceTime;
  readonly #pages: PageLines;

  constructor(time: ServiceTime, pages: PageLines) {
    this.#time = time;
    this.#pages = pages;
  }

  get(chatId: string): Chat {
    return this.list.get(chatId);
  }

  get records(): ReadonlyMap<string, Chat> {
    return new Map(this.list.all.map((chat) => [chat.id, chat]));
  }

  /** Makes a chat; whatever isn't given is as for a new one. */
  add({ turns = [], ...given }: GivenChat = {}): Chat {
    const now = this.#time.text();
    const config: SessionConfig = {
      agent: "zundra",
      model: "gemini-4-hydrogen",
      effort: "high",
      permission: "edit",
      scope: "scratch",
      workspaceId: `ws_${crypto.randomUUID()}`,
    };
    const state = { status: "idle", archived: false, pinned: false, unread: false } as const;
    const own = { id: crypto.randomUUID(), title: untitled, turnCount: 0 };
    const times = { createdAt: now, updatedAt: now };
    const summary = { ...config, ...state, ...own, ...times, ...given };
    const { agent, model, effort, permission } = summary;
    const selection = { agent, model, effort, permission };
    const told = turns.map((turn) => ({ ...selection, ...turn }) as SessionTurn);
    const chat = new Chat(summary, told, this.#time, (message, changed) => {
      if (this.list.find(changed.id)) this.list.touch(changed);
      this.#pages.tell(message, changed.id);
      const isStreamed =
        message.type === "session.event" && message.event.kind !== "session.updated";
      if (!isStreamed) this.#pages.changed();
    });
    this.list.touch(chat);
    this.#pages.changed();
    return chat;
  }

  remove(chatId: string): void {
    const chat = this.list.find(chatId);
    if (!chat) return;
    for (const hear of this.onRemove) hear(chat);
    this.list.remove(chatId);
    this.#pages.tell({ type: "session.error", chatId, code: "not_found" }, chatId);
    this.#pages.changed();
  }

  /** Begins a turn with what somebody says. */
  send(chatId: string, message: Message): SessionTurn {
    const { text, displayText, workflowKind, attachments = [], ...fields } = message;
    const chat = this.get(chatId);
    if (chat.running) throw new Refusal(409, "session_busy");
    const { agent, model, effort, permission, executionMode, customAgent } = chat.summary;
    const selection = { agent, model, effort, permission, executionMode, customAgent };
    const said: Item = {
      id: crypto.randomUUID(),
      type: "userMessage",
      text,
      ...(displayText && { displayText }),
      ...(workflowKind && { workflowKind }),
      attachments,
    };
    const turn: SessionTurn = {
      id: crypto.randomUUID(),
      status: "starting",
      items: text === undefined ? [] : [said],
      ...selection,
      startedAt: this.#time.text(),
      ...fields,
    };
    if (turn.clientMessageId) chat.arrived.set(turn.clientMessageId, text ?? "");
    chat.tell({ kind: "turn.updated", turn });
    this.#turned();
    return turn;
  }

  /** The agent does something: a new item, or a new state of one that is there. */
  item(chatId: string, item: Partial<Item> & Pick<Item, "type">): Item {
    const { id: turnId, items } = this.#working(chatId);
    const next = { id: `item-${items.length}`, ...item };
    this.get(chatId).tell({ kind: "turn.item", turnId, item: next });
    return next;
  }

  /** The agent says something, in as many pieces as are given. */
  say(chatId: string, ...pieces: string[]): Item {
    const item = this.item(chatId, { type: "agentMessage", text: "", status: "inProgress" });
    for (const text of pieces) this.grow(chatId, item, text);
    return this.item(chatId, { ...item, text: pieces.join(""), status: "completed" });
  }

  grow(chatId: string, { id: itemId }: Pick<Item, "id">, text: string): void {
    const { id: turnId } = this.#working(chatId);
    this.get(chatId).tell({ kind: "turn.delta", turnId, itemId, text });
  }

  /** Wants to know something. `answered` hears what the user says. */
  ask(
    chatId: string,
    method: string,
    params: SessionRequest["params"] = {},
    answered?: (answer: unknown) => void,
  ): SessionRequest {
    const { id: turnId, agent } = this.#working(chatId);
    const request = { id: crypto.randomUUID(), chatId, method, agent, params };
    const chat = this.get(chatId);
    if (answered) this.#askers.set(request.id, answered);
    chat.tell({ kind: "request.opened", request });
    chat.updateTurn(turnId, { status: "waiting" });
    const kind = method.endsWith("requestUserInput") ? "question" : "approval";
    this.#notify(chat, { chatId, kind, requestId: request.id });
    return request;
  }

  /** The first answer counts, from whichever device it comes. */
  answer(requestId: string, answer: unknown = { decision: "accept" }): void {
    const chat = this.list.all.find(({ document }) =>
      document.requests.some(({ id }) => id === requestId),
    );
    if (!chat?.running) throw new Refusal(409, "request_closed");
    this.answers.set(requestId, answer);
    chat.tell({ kind: "request.closed", requestId });
    const isStillWaiting = chat.document.requests.length > 0;
    if (!isStillWaiting) chat.updateTurn(chat.running.id, { status: "inProgress" });
    this.#pages.tell({ type: "attention.dismiss", chatId: chat.id, requestId });
    this.#askers.get(requestId)?.(answer);
  }

  end(
    chatId: string,
    status: "completed" | "failed" | "interrupted" = "completed",
    error?: string,
    more: Partial<SessionTurn> = {},
  ): void {
    const chat = this.get(chatId);
    const { id: turnId, items } = this.#working(chatId);
    for (const item of items) {
      const ended = settleItemStatuses(item, status);
      if (ended !== item) chat.tell({ kind: "turn.item", turnId, item: ended });
    }
    for (const { id } of chat.document.requests) {
      chat.tell({ kind: "request.closed", requestId: id });
    }
    chat.updateTurn(turnId, { status, completedAt: this.#time.text(), error, ...more });
    const title = this.#titleOf(chat);
    if (status === "interrupted") chat.update({ title });
    else this.#notify(chat, { chatId, kind: status, turnId }, { title });
    this.#turned();
    const ended = chat.document.turns.at(-1)!;
    for (const hear of this.onEnd) hear(chat, ended);
  }

  /** Also for a chat in which nothing runs any more. */
  interrupt(chatId: string): void {
    if (this.get(chatId).running) this.end(chatId, "interrupted");
  }

  #titleOf({ summary, document }: Chat): string {
    if (summary.title !== untitled) return summary.title;
    const [said] = document.turns[0]?.items ?? [];
    return conversationTitleInput(said?.text ?? "", 60) || untitled;
  }

  /** Tells the user, and keeps the chat marked unless somebody is looking at it. */
  #notify(chat: Chat, target: Target, changes: Partial<SessionSummary> = {}): void {
    const unread = !this.#pages.isSeen(chat.id);
    chat.update({ ...changes, unread: unread || chat.summary.unread });
    const { agent, title } = chat.summary;
    const id =
      "turnId" in target
        ? `turn:${chat.id}:${target.turnId}:${target.kind}`
        : `request:${target.requestId}`;
    this.#pages.tell({ type: "attention.notice", notice: { id, target, agent, chatTitle: title } });
  }

  /** The turn at work, which is under way from the agent's first step on. */
  #working(chatId: string): SessionTurn {
    const chat = this.get(chatId);
    const { running } = chat;
    if (!running) throw new Error("Nothing runs in this chat.");
    if (running.status === "starting") chat.updateTurn(running.id, { status: "inProgress" });
    return chat.running!;
  }

  /** A turn has begun or ended. */
  #turned(): void {
    this.#pages.changed();
    this.#pages.look();
  }
}
