import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { type Clock, systemClock } from "@zundra/system/clock";
import type { ChatPart } from "./chat-changes.ts";
import type { ChatStore } from "./chat-store.ts";
import { GatheredNews, type TurnNews } from "./turn-news.ts";

/** How long changes wait for others, so that pages hear of them together. */
const gatheringMs = 35;

export interface ChatReportsOptions {
  store: Pick<ChatStore, "changed" | "summary">;
  emit: (event: WorkbenchEvent) => void;
  /** Called before a change is saved: what waited for the chat to be idle may take effect. */
  settle?: (chat: ChatRecord) => void;
  /** Lays over a summary what pages are to see in its place. */
  shown?: (summary: ChatSummary) => ChatSummary;
  /** Told of what could not be saved where nobody can be refused. */
  onProblem: (error: unknown) => void;
  clock?: Clock | undefined;
}

export interface ChatChange {
  /** Saved and told before `change` returns. For whatever the user waits for. */
  immediate?: boolean;
  /** The chat moves up in the list. */
  touch?: boolean;
  /** The turn that began, ended or was changed by the user: with an immediate change pages get it whole. */
  turn?: TurnRecord;
  /** Turns were taken away. */
  isCut?: boolean;
}

interface Waiting {
  cancel: () => void;
  news?: GatheredNews;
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
  #told = 0;

  constructor(options: ChatReportsOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Something about the chat itself, or a turn as a whole, has changed. */
  change(
    chat: ChatRecord,
    { immediate = false, touch = true, turn, isCut = false }: ChatChange = {},
  ): void {
    const { store, settle } = this.#options;
    settle?.(chat);
    store.changed(chat, immediate, touch, isCut ? undefined : { turn });
    if (immediate) this.#tellNow(chat.id, turn);
    else this.#wait(chat.id).chat = true;
  }

  /**
   * As an immediate change. What has happened is told even if it can't be saved now. `items`: the only ones of the
   * turn that aren't reported yet; without them all are saved once more.
   */
  happened(chat: ChatRecord, turn?: TurnRecord, items?: readonly TurnItem[]): void {
    // It may be about a chat that was deleted meanwhile.
    if (!this.#options.store.summary(chat.id)) return;
    this.#options.settle?.(chat);
    this.#saveNow(chat, { turn, ...(items && { items }) });
    this.#tellNow(chat.id, turn);
  }

  /** The running turn goes on. `isSaved`: what is new is on disk afterwards, if that is possible. */
  turnChanged(chat: ChatRecord, turn: TurnRecord, news: TurnNews, { isSaved = false } = {}): void {
    const part = { turn, items: news.roots ?? [] };
    if (isSaved) this.#saveNow(chat, part);
    else this.#options.store.changed(chat, false, false, part);
    this.#waitFor(chat.id, turn).add(news);
  }

  /** Tells the chat as it is now, and the turn whole if one is given. Saves nothing. */
  emitChat(chatId: string, turn?: TurnRecord): void {
    const { store, emit, shown = (summary) => summary } = this.#options;
    const summary = store.summary(chatId);
    if (!summary) return;
    const event = { type: "chat-updated", chatId, order: this.#nextOrder() } as const;
    emit({ ...event, chat: shown(summary), ...(turn && { turn }) });
  }

  /** Tells at once what waits. */
  flush(chatId: string): void {
    const waiting = this.#waiting.get(chatId);
    if (!waiting) return;
    this.forget(chatId);
    const news = waiting.news?.tell();
    if (waiting.news && news) {
      const { id: turnId } = waiting.news.turn;
      const event = { type: "turn-changed", chatId, order: this.#nextOrder(), turnId } as const;
      this.#options.emit({ ...event, ...news });
    }
    if (waiting.chat) this.emitChat(chatId);
  }

  /** Drops what waits to be told. */
  forget(chatId: string): void {
    this.#waiting.get(chatId)?.cancel();
    this.#waiting.delete(chatId);
  }

  stop(): void {
    for (const chatId of this.#waiting.keys()) this.forget(chatId);
  }

  #nextOrder(): number {
    this.#told += 1;
    return this.#told;
  }

  #saveNow(chat: ChatRecord, part: ChatPart): void {
    try {
      this.#options.store.changed(chat, true, false, part);
    } catch (error) {
      // The store tries again by itself.
      this.#options.onProblem(error);
    }
  }

  #tellNow(chatId: string, turn: TurnRecord | undefined): void {
    const waiting = this.#waiting.get(chatId);
    // This event tells all that waited, if it is about the same turn.
    if (waiting?.news && waiting.news.turn !== turn) {
      waiting.chat = false;
      this.flush(chatId);
    }
    this.forget(chatId);
    this.emitChat(chatId, turn);
  }

  #waitFor(chatId: string, turn: TurnRecord): GatheredNews {
    const known = this.#wait(chatId);
    if (known.news && known.news.turn !== turn) this.flush(chatId);
    const waiting = this.#wait(chatId);
    waiting.news ??= new GatheredNews(turn);
    return waiting.news;
  }

  #wait(chatId: string): Waiting {
    const known = this.#waiting.get(chatId);
    if (known) return known;
    const cancel = this.#clock.after(gatheringMs, () => this.flush(chatId));
    const waiting: Waiting = { cancel, chat: false };
    this.#waiting.set(chatId, waiting);
    return waiting;
  }
}
