import type { QueuedMessage, QueueState } from "@zundra/protocol/records/queue";
import type { Outgoing } from "./outgoing.ts";

/** Messages on their way into a queue, as its last rows. */
export class ComingRows {
  readonly #rows = new WeakMap<Outgoing, QueuedMessage>();
  /** What of a shown queue comes from here. */
  readonly #own = new WeakSet<QueuedMessage>();

  /** The queue of a chat with what comes; nothing when it is shown like that already. */
  added(
    shown: QueueState | undefined,
    chatId: string,
    coming: readonly Outgoing[],
  ): QueueState | undefined {
    const before = shown?.items ?? [];
    const told = before.filter((item) => !this.#own.has(item));
    const missing = coming.filter(({ id }) => !told.some((item) => item.id === id));
    const items = [...told, ...missing.map((message) => this.#rowOf(message, chatId))];
    const isSame = items.length === before.length && items.every((item) => before.includes(item));
    if (isSame) return undefined;
    return { chatId, armed: true, paused: false, pauseReason: null, ...shown, items };
  }

  #rowOf(message: Outgoing, chatId: string): QueuedMessage {
    const { id, turn, draft } = message;
    const { draft: text, attachments } = draft;
    const times = { createdAt: turn.startedAt, updatedAt: turn.startedAt };
    const row = this.#rows.get(message) ?? {
      id,
      chatId,
      text,
      attachments,
      status: "queued",
      ...times,
    };
    this.#rows.set(message, row);
    this.#own.add(row);
    return row;
  }
}
