import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type {
  ChatActionOptions,
  ChatChanges,
  ChatOptions,
  SendOptions,
} from "@zundra/protocol/records/chat-input";
import type { ChatListRow, ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { GrownText, WorkbenchEvent } from "@zundra/protocol/records/events";
import type { QueuedMessage, QueueInput, QueueState } from "@zundra/protocol/records/queue";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnItem, TurnRecord, TurnStatus } from "@zundra/protocol/records/turn";

interface SendInput extends SendOptions {
  queueId?: string;
  text: string;
  attachments?: readonly ChatAttachment[];
  model?: string;
}

/** The chats of a program, in memory. The agent does what the test says. */
export class ProgramChats {
  readonly records = new Map<string, ChatRecord>();
  readonly requests = new Map<string, PendingRequest>();
  readonly queue: QueuedMessage[] = [];
  /** What the user said, by request. */
  readonly answers = new Map<string, unknown>();
  readonly #paused = new Set<string>();
  readonly #emit: (event: WorkbenchEvent) => void;
  #time = 0;
  #told = 0;

  constructor(emit: (event: WorkbenchEvent) => void) {
    this.#emit = emit;
  }

  /** Later at each call, so that whatever happens has its place in the order. */
  now(): string {
    this.#time = Math.max(Date.now(), this.#time + 1);
    return new Date(this.#time).toISOString();
  }

  get(chatId: string): ChatRecord {
    const chat = this.records.get(chatId);
    if (!chat) throw new Error("This conversation is no longer available.");
    return chat;
  }

  /** A chat that is there already; nobody hears of it. */
  add(fields: Partial<ChatRecord> = {}): ChatRecord {
    const now = this.now();
    const chat: ChatRecord = {
      id: crypto.randomUUID(),
      threadId: null,
      title: "New chat",
      createdAt: now,
      updatedAt: now,
      archived: false,
      status: "idle",
      agent: "zundra",
      model: "gemini-4-hydrogen",
      effort: "high",
      permission: "edit",
      scope: "scratch",
      cwd: "/home/ada/chat",
      module: "work",
      turns: [],
      ...fields,
    };
    this.records.set(chat.id, chat);
    return chat;
  }

  create({ cwd, projectId, ...options }: ChatOptions): ChatRecord {
    const chat = this.add({ ...options, ...(cwd && { cwd }), ...(projectId && { projectId }) });
    this.tell(chat);
    return chat;
  }

  /** How many files go with a chat. */
  readonly ownFiles = new Map<string, number>();

  summary({ turns, ...fields }: ChatRecord): ChatSummary {
    const lastTurnActivityAt = turns.at(-1)?.completedAt ?? turns.at(-1)?.startedAt;
    return {
      ...fields,
      turnCount: turns.length,
      ...(lastTurnActivityAt && { lastTurnActivityAt }),
    };
  }

  rows(archived: boolean): ChatListRow[] {
    const shown = [...this.records.values()].filter((chat) => archived || !chat.archived);
    return shown.map((chat) => ({
      ...this.summary(chat),
      scheduledTaskCount: 0,
      hasSavedDraft: false,
    }));
  }

  update(chatId: string, changes: ChatChanges): ChatSummary {
    const chat = this.get(chatId);
    const { turnFeedback, turnBookmark, turnReaction, turnPin, ...fields } = changes;
    Object.assign(chat, fields);
    const mark = turnFeedback ?? turnBookmark ?? turnReaction ?? turnPin;
    const turn = mark && chat.turns.find(({ id }) => id === mark.turnId);
    if (turn && turnFeedback) turn.feedback = turnFeedback.feedback ?? undefined;
    if (turn && turnBookmark) turn.bookmarked = turnBookmark.bookmarked || undefined;
    if (turn && turnPin) turn.pinned = turnPin.pinned || undefined;
    if (turn && turnReaction) react(turn, turnReaction.emoji, this.now());
    this.tell(chat, turn);
    return this.summary(chat);
  }

  delete(chatId: string, { onlyEmptyDraft = false } = {}): boolean {
    const chat = this.get(chatId);
    if (onlyEmptyDraft && (chat.turns.length > 0 || chat.title !== "New chat")) return false;
    if (isBusy(chat)) throw new Error("Stop this chat before deleting it.");
    this.records.delete(chatId);
    this.#emit({ type: "chat-deleted", chatId });
    return true;
  }

  /** Somebody deletes it elsewhere. */
  remove(chatId: string): void {
    this.delete(chatId);
  }

  /** What a page sends to a chat that has just begun another turn waits for its end. */
  sendOrQueue(chatId: string, message: SendInput): ChatSummary {
    const { clientMessageId, text, attachments = [] } = message;
    const isKnown = clientMessageId !== undefined && this.hasArrived(chatId, clientMessageId);
    if (isKnown || !clientMessageId || !isBusy(this.get(chatId))) return this.send(chatId, message);
    this.enqueue({ chatId, clientMessageId, text, attachments: [...attachments] });
    return this.summary(this.get(chatId));
  }

  /** Begins a turn, which goes on until `end`. The same message sent again is the same turn. */
  send(chatId: string, { text, attachments = [], model, ...options }: SendInput): ChatSummary {
    const { displayText, replyTo, workflowKind, clientMessageId, queueId } = options;
    const chat = this.get(chatId);
    if (clientMessageId && this.hasArrived(chatId, clientMessageId)) return this.summary(chat);
    if (isBusy(chat)) throw new Error("Wait for the current response to finish.");
    const id = crypto.randomUUID();
    const turn: TurnRecord = {
      id,
      ...(clientMessageId && { clientMessageId }),
      ...(queueId && { queueId }),
      ...(replyTo && { replyTo }),
      ...(workflowKind && { workflowKind }),
      status: "inProgress",
      startedAt: this.now(),
      agent: chat.agent,
      model: model ?? chat.model,
      items: [
        {
          id: `user-${id}`,
          type: "userMessage",
          displayText: displayText ?? text,
          content: [{ type: "text", text }],
          attachments: [...attachments],
        },
      ],
    };
    if (chat.title === "New chat" && text) chat.title = text.slice(0, 60);
    chat.turns.push(turn);
    chat.status = "running";
    chat.updatedAt = turn.startedAt;
    this.tell(chat, turn);
    return this.summary(chat);
  }

  /** It waits, or has become a turn. */
  hasArrived(chatId: string, messageId: string): boolean {
    const waiting = this.queue.filter((item) => item.chatId === chatId);
    const ids = this.get(chatId).turns.flatMap((turn) => [
      turn.clientMessageId,
      turn.queueId,
      turn.id,
    ]);
    return waiting.some(({ id }) => id === messageId) || ids.includes(messageId);
  }

  /** The agent does something: a new item, or a new state of one that is there. */
  item(chatId: string, item: Partial<TurnItem> & Pick<TurnItem, "type">): TurnItem {
    const turn = this.#running(chatId);
    const known = turn.items.find(({ id }) => id === item.id);
    const current = known ?? { id: `item-${turn.items.length}`, ...item };
    if (known) Object.assign(known, item);
    else turn.items.push(current);
    this.#tellNews(chatId, { items: [current] });
    return current;
  }

  /** The agent says something, in as many pieces as are given. */
  say(chatId: string, ...pieces: string[]): TurnItem {
    const item = this.item(chatId, { type: "agentMessage", text: "", status: "inProgress" });
    for (const text of pieces) this.grow(chatId, item, text);
    return this.item(chatId, { ...item, status: "completed" });
  }

  grow(chatId: string, item: TurnItem, text: string): void {
    const grown: GrownText = { id: item.id, field: "text", at: item.text?.length ?? 0, text };
    item.text = (item.text ?? "") + text;
    this.#tellNews(chatId, { grown: [grown] });
  }

  end(chatId: string, status: TurnStatus = "completed", error?: string): void {
    const chat = this.get(chatId);
    const turn = this.#running(chatId);
    Object.assign(turn, { status, completedAt: this.now(), ...(error && { error }) });
    chat.status = status === "failed" ? "error" : "idle";
    chat.updatedAt = turn.completedAt ?? chat.updatedAt;
    for (const request of this.requests.values()) {
      if (request.chatId === chatId) this.resolve(request.id);
    }
    this.tell(chat, turn);
    if (status === "completed") this.#deliver(chatId);
  }

  /** Also for a chat in which nothing runs any more. */
  interrupt(chatId: string): void {
    if (isBusy(this.get(chatId))) this.end(chatId, "interrupted");
  }

  ask(
    chatId: string,
    method: string,
    params: PendingRequest["params"] = {},
    told: Pick<PendingRequest, "deed" | "peer"> = {},
  ): PendingRequest {
    const chat = this.get(chatId);
    const request = { id: crypto.randomUUID(), chatId, method, params, ...told };
    chat.status = "waiting";
    this.requests.set(request.id, request);
    this.#emit({ type: "request", request });
    this.tell(chat);
    return request;
  }

  answer(requestId: string, answer?: unknown): void {
    const request = this.requests.get(requestId);
    if (!request) throw new Error("This request is no longer active.");
    this.answers.set(requestId, answer);
    this.resolve(requestId);
    const chat = this.get(request.chatId);
    chat.status = "running";
    this.tell(chat);
  }

  resolve(id: string): void {
    const request = this.requests.get(id);
    this.requests.delete(id);
    if (request) this.#emit({ type: "request-resolved", id, chatId: request.chatId });
  }

  /** Copies a chat up to a turn, or cuts it back there. */
  fork(chatId: string, { turnId, before, inPlace, restoreFiles }: ChatActionOptions): ChatRecord {
    const chat = this.get(chatId);
    // Nothing stands in the way of undoing what the agent did to files.
    if (restoreFiles === "check") return chat;
    if (isBusy(chat)) throw new Error("Wait for the current response to finish.");
    const place = turnId ? chat.turns.findIndex(({ id }) => id === turnId) : chat.turns.length - 1;
    if (turnId && place < 0) throw new Error("That response is no longer available.");
    const turns = chat.turns.slice(0, before ? place : place + 1);
    if (!inPlace) {
      const branch = this.add({ ...chat, id: crypto.randomUUID(), turns: structuredClone(turns) });
      this.tell(branch);
      return branch;
    }
    chat.turns = turns;
    this.tell(chat);
    return chat;
  }

  queueState(chatId: string): QueueState {
    const paused = this.#paused.has(chatId);
    const items = this.queue.filter((item) => item.chatId === chatId);
    return { chatId, armed: !paused, paused, pauseReason: paused ? "manual" : null, items };
  }

  enqueue({ chatId, clientMessageId, text, attachments = [] }: QueueInput): QueuedMessage {
    const known = this.queue.find(({ id }) => id === clientMessageId);
    if (known) return known;
    const now = this.now();
    const status = this.#paused.has(chatId) ? "paused" : "queued";
    const times = { createdAt: now, updatedAt: now };
    const item: QueuedMessage = {
      id: clientMessageId ?? crypto.randomUUID(),
      chatId,
      text,
      attachments,
      status,
      ...times,
    };
    this.queue.push(item);
    this.#tellQueue(chatId);
    this.#deliver(chatId);
    return item;
  }

  unqueue(id: string): void {
    const place = this.queue.findIndex((item) => item.id === id);
    const [item] = place < 0 ? [] : this.queue.splice(place, 1);
    if (item) this.#tellQueue(item.chatId);
  }

  pauseQueue(chatId: string, isPaused: boolean): void {
    if (isPaused) this.#paused.add(chatId);
    else this.#paused.delete(chatId);
    this.#tellQueue(chatId);
    this.#deliver(chatId);
  }

  /** Tells the chat as it is now, and one of its turns whole. Gives what was told. */
  tell(chat: ChatRecord, turn?: TurnRecord): WorkbenchEvent {
    const event: WorkbenchEvent = {
      type: "chat-updated",
      chatId: chat.id,
      order: (this.#told += 1),
      chat: structuredClone(this.summary(chat)),
      ...(turn && { turn }),
    };
    this.#emit(event);
    return event;
  }

  #tellNews(chatId: string, news: { items?: TurnItem[]; grown?: GrownText[] }): void {
    const { id: turnId } = this.#running(chatId);
    this.#emit({ type: "turn-changed", chatId, order: (this.#told += 1), turnId, ...news });
  }

  #running(chatId: string): TurnRecord {
    const turn = this.get(chatId).turns.at(-1);
    if (turn?.status !== "inProgress") throw new Error("Nothing runs in this chat.");
    return turn;
  }

  #deliver(chatId: string): void {
    const next = this.queue.find((item) => item.chatId === chatId);
    if (!next || this.#paused.has(chatId) || isBusy(this.get(chatId))) return;
    this.unqueue(next.id);
    this.send(chatId, { text: next.text, attachments: next.attachments, queueId: next.id });
  }

  #tellQueue(chatId: string): void {
    this.#emit({ type: "queue-updated", chatId, state: this.queueState(chatId) });
  }
}

const isBusy = ({ status }: ChatRecord) => status === "running" || status === "waiting";

function react(turn: TurnRecord, emoji: string | null, at: string): void {
  const own = turn.reactions?.find(({ by }) => by === "user");
  const others = turn.reactions?.filter(({ by }) => by !== "user") ?? [];
  const isNew = emoji !== null && own?.emoji !== emoji;
  turn.reactions = isNew ? [...others, { emoji, by: "user", at }] : others;
}
