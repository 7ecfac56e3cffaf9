import type { TurnItem } from "@zundra/protocol/records/turn";
import type { TurnHappening } from "../contracts/runtime-contract.ts";
import type { ThreadNews } from "./thread-news.ts";

type ItemNews = Extract<ThreadNews, { type: "item" | "delta" | "plan" }>;

const deltaTypes = {
  text: "agentMessage",
  reasoning: "reasoning",
  output: "commandExecution",
} as const;

/**
 * What the work of one thread looks like in the transcript. A message or thought without a word yet, or without
 * any at all, isn't shown.
 */
export class ThreadItems {
  /** The id of the helper's item that holds the thread's items. */
  readonly #holder: { in?: string };
  readonly #shown = new Set<string>();

  constructor(holder?: string) {
    this.#holder = holder === undefined ? {} : { in: holder };
  }

  hear(news: ItemNews): TurnHappening[] {
    if (news.type === "item") return this.#isShown(news.item) ? [this.#show(news.item)] : [];
    if (news.type === "delta") return this.#grow(news);
    const { turnId, plan, explanation } = news;
    const isDone = plan.every(({ status }) => status === "completed");
    const item: TurnItem = {
      id: `${this.#holder.in ?? turnId}-plan`,
      type: "plan",
      plan,
      ...(explanation && { explanation }),
      status: isDone ? "completed" : "inProgress",
    };
    return [this.#show(item)];
  }

  #grow({ itemId, kind, delta, index }: Extract<ThreadNews, { type: "delta" }>): TurnHappening[] {
    if (delta === "") return [];
    const known = this.#shown.has(itemId);
    const item = { id: itemId, type: deltaTypes[kind], status: "inProgress" };
    const growth = { type: "delta", itemId, kind, delta, index, ...this.#holder } as const;
    return known ? [growth] : [this.#show(item), growth];
  }

  #show(item: TurnItem): TurnHappening {
    this.#shown.add(item.id);
    return { type: "item", item, ...this.#holder };
  }

  #isShown({ id, type, text, summary, status }: TurnItem): boolean {
    // The program shows the user's messages itself, and the helper's item tells what it was asked to do.
    if (type === "userMessage") return false;
    // Helpers have items of their own.
    if (type === "collabAgentToolCall" || type === "subAgentActivity") return status === "failed";
    const isEmpty =
      (type === "agentMessage" && !text) || (type === "reasoning" && !summary?.some(Boolean));
    return !isEmpty || this.#shown.has(id);
  }
}
