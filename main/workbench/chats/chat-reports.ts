import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { GrownText, WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { type Clock, systemClock } from "@zundra/system/clock";
import type { ChatStore } from "./chat-store.ts";

/** How long changes wait for others, so that pages hear of them together. */
const gatheringMs = 35;

export interface ChatReportsOptions {
  store: Pick<ChatStore, "changed" | "summary">;
  emit: (event: WorkbenchEvent) => void;
  /** Called before a change is saved: what waited for the chat to be idle may take effect. */
  settle?: (chat: ChatRecord) => void;
  /** Lays over a summary what pages are to see in its place. */
  shown?: (summary: ChatSummary) => ChatSummary;
  clock?: Clock;
}

export interface ChatChange {
  /** Saved and told before `change` returns. For whatever the user waits for. */
  immediate?: boolean;
  /** The chat moves up in the list. */
  touch?: boolean;
  /** The turn that began, ended or was changed by the user: pages get it whole. */
  turn?: TurnRecord;
}

/** What is new in a running turn. */
export interface TurnNews {
  /** Items of the turn's own list, new or changed. */
  items?: readonly TurnItem[];
  /** A text that only grew. Its item, or that of the helper around it. */
  grown?: { item: TurnItem; text: GrownText };
}

interface Waiting {
  cancel: () => void;
  turn?: TurnRecord;
  items: Map<string, TurnItem>;
  grown: Map<string, GrownText>;
  /** The chat's own fields have changed. */
  chat: boolean;
}

/**
 * The only way to save a change of a chat and to tell it. A change is saved before it is told; changes
 * that can wait are told together, with the state of that moment.
 */
export class ChatReports {
  readonly #options: ChatReportsOptions;
  readonly #clock: Clock;
  readonly #waiting = new Map<string, Waiting>();

  constructor(options: ChatReportsOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Something about the chat itself, or a turn as a whole, has changed. */
  change(chat: ChatRecord, { immediate = false, touch = true, turn }: ChatChange = {}): void {
    const { store, settle } = this.#options;
    settle?.(chat);
    store.changed(chat, immediate, touch, turn && { turn });
    if (immediate) {
      this.flush(chat.id);
      this.emitChat(chat.id, turn);
      return;
    }
    const waiting = this.#wait(chat.id);
    waiting.chat = true;
    if (turn) for (const item of turn.items) waiting.items.set(item.id, item);
  }

  /** The running turn goes on. */
  turnChanged(chat: ChatRecord, turn: TurnRecord, { items = [], grown }: TurnNews): void {
    const changed = grown ? [...items, grown.item] : items;
    this.#options.store.changed(chat, false, true, { turn, items: changed });
    let waiting = this.#wait(chat.id);
    if (waiting.turn && waiting.turn !== turn) {
      this.flush(chat.id);
      waiting = this.#wait(chat.id);
    }
    waiting.turn = turn;
    for (const item of items) waiting.items.set(item.id, item);
    if (grown) addGrown(waiting.grown, grown.text);
  }

  /** Tells the chat as it is now, and the turn whole if one is given. Saves nothing. */
  emitChat(chatId: string, turn?: TurnRecord): void {
    const { store, emit, shown = (summary) => summary } = this.#options;
    const summary = store.summary(chatId);
    if (!summary) return;
    emit({ type: "chat-updated", chatId, chat: shown(summary), ...(turn && { turn }) });
  }

  /** Tells at once what waits. */
  flush(chatId: string): void {
    const waiting = this.#waiting.get(chatId);
    if (!waiting) return;
    this.forget(chatId);
    const { turn, items, chat } = waiting;
    // An item that goes over whole has its new text already.
    const grown = [...waiting.grown.values()].filter((text) => !items.has(text.in ?? text.id));
    if (turn && (items.size > 0 || grown.length > 0)) {
      this.#options.emit({
        type: "turn-changed",
        chatId,
        turnId: turn.id,
        ...(items.size > 0 && { items: [...items.values()] }),
        ...(grown.length > 0 && { grown }),
      });
    }
    if (chat) this.emitChat(chatId);
  }

  /** Drops what waits to be told. */
  forget(chatId: string): void {
    this.#waiting.get(chatId)?.cancel();
    this.#waiting.delete(chatId);
  }

  stop(): void {
    for (const chatId of [...this.#waiting.keys()]) this.forget(chatId);
  }

  #wait(chatId: string): Waiting {
    const known = this.#waiting.get(chatId);
    if (known) return known;
    const cancel = this.#clock.after(gatheringMs, () => this.flush(chatId));
    const waiting: Waiting = { cancel, items: new Map(), grown: new Map(), chat: false };
    this.#waiting.set(chatId, waiting);
    return waiting;
  }
}

function addGrown(all: Map<string, GrownText>, news: GrownText): void {
  const key = [news.in, news.id, news.field, news.index].join("\n");
  const known = all.get(key);
  all.set(key, known ? { ...known, text: known.text + news.text } : news);
}
