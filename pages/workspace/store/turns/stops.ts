import { isChatActive } from "@zundra/protocol/chat-list";
import { settleItemStatuses } from "@zundra/protocol/item-status";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { ChatFields } from "../records/chat-overlay.ts";
import type { Records } from "../records/records.ts";
import { hasEnded } from "../records/turn-news.ts";
import { turnKeyOf } from "../turn-keys.ts";

/** How long others wait until a stopped turn has really ended, in milliseconds. */
const longestWait = 5000;

interface Stop {
  /** Of the turn that was stopped; absent when the page had no turns yet. */
  turnKey: string | undefined;
  /** Turns that began later are others. */
  latestStart: string;
  at: string;
  /** Whoever waits for the end. */
  waiting: Set<() => void>;
}

type ChatUpdated = Extract<WorkbenchEvent, { type: "chat-updated" }>;

export interface StopsOptions {
  records: Records;
  /** A chat begins to be shown as stopped, or is no longer. */
  changed: (chatId: string) => void;
}

/**
 * The turns that the user has stopped and that go on until the main process has ended them. The page shows them
 * as stopped from the first moment on, whatever still comes of them.
 */
export class Stops {
  readonly #options: StopsOptions;
  readonly #stops = new Map<string, Stop>();

  constructor(options: StopsOptions) {
    this.#options = options;
    options.records.addOverlay({ fields: this.#fields, turns: this.#turns });
  }

  has = (chatId: string): boolean => this.#stops.has(chatId);

  begin(chatId: string): void {
    if (this.#stops.has(chatId)) return;
    const last = this.#options.records.get(chatId)?.turns.at(-1);
    const at = new Date().toISOString();
    const stop: Stop = {
      turnKey: last && turnKeyOf(last),
      latestStart: last?.startedAt ?? at,
      at,
      waiting: new Set(),
    };
    this.#stops.set(chatId, stop);
    this.#options.changed(chatId);
  }

  /** The chat is shown as it is. */
  end(chatId: string): void {
    const stop = this.#stops.get(chatId);
    if (!stop) return;
    this.#stops.delete(chatId);
    for (const goOn of stop.waiting) goOn();
    this.#options.changed(chatId);
  }

  /** Resolves when the stopped turn has ended, or has had long enough for it. */
  async ended(chatId: string): Promise<void> {
    const stop = this.#stops.get(chatId);
    if (!stop) return;
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, longestWait);
      stop.waiting.add(() => {
        clearTimeout(timer);
        resolve();
      });
    });
  }

  readonly chatUpdated = ({ chatId, chat, turn }: ChatUpdated): void => {
    const stop = this.#stops.get(chatId);
    if (stop && (!isChatActive(chat) || (turn && isOver(stop, turn)))) this.end(chatId);
  };

  /** The chat has been read anew. */
  check(chatId: string): void {
    const stop = this.#stops.get(chatId);
    const last = this.#options.records.told(chatId)?.at(-1);
    if (stop && last && isOver(stop, last)) this.end(chatId);
  }

  forgetAccount(): void {
    const all = [...this.#stops.values()];
    this.#stops.clear();
    for (const { waiting } of all) for (const goOn of waiting) goOn();
  }

  readonly #fields = ({ id, status }: Readonly<ChatFields>) =>
    this.#stops.has(id) && isChatActive({ status }) ? ({ status: "idle" } as const) : undefined;

  readonly #turns = (turns: readonly TurnRecord[], chatId: string): readonly TurnRecord[] => {
    const stop = this.#stops.get(chatId);
    const last = turns.at(-1);
    return stop && last && !isOver(stop, last)
      ? [...turns.slice(0, -1), stoppedTurn(last, stop.at)]
      : turns;
  };
}

/** The stopped turn has ended, or another one has begun since. */
function isOver({ turnKey, latestStart }: Stop, turn: TurnRecord): boolean {
  if (turnKeyOf(turn) === turnKey) return hasEnded(turn);
  return turn.startedAt > latestStart || (turnKey === undefined && hasEnded(turn));
}

const stoppedTurn = (turn: TurnRecord, completedAt: string): TurnRecord => ({
  ...turn,
  status: "interrupted",
  completedAt,
  items: turn.items.map((item) => settleItemStatuses(item, "interrupted")),
});
