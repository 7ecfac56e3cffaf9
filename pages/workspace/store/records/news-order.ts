import type { WorkbenchEvent } from "@zundra/protocol/records/events";

type ChatNews = Extract<WorkbenchEvent, { type: "chat-updated" | "turn-changed" }>;

/** Knows which news of a chat come again, or later than newer ones. It counts for all accounts: so does the program. */
export class NewsOrder {
  readonly #newest = new Map<string, number>();

  isLate({ chatId, order = Infinity }: Pick<ChatNews, "chatId" | "order">): boolean {
    if (order <= (this.#newest.get(chatId) ?? 0)) return true;
    if (order < Infinity) this.#newest.set(chatId, order);
    return false;
  }
}
