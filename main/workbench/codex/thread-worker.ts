import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import type { CodexLine } from "../contracts/chat-routing.ts";
import type { TurnHappening } from "../contracts/runtime-contract.ts";
import { ThreadItems } from "./thread-items.ts";
import type { ThreadNews } from "./thread-news.ts";

/** What the tool does in a thread: nothing, what it was told to and hasn't begun, or a turn of its own name. */
export type ThreadWork =
  { state: "idle" } | { state: "expected" } | { state: "running"; turnId: string };

/** One thread that works for a turn: the chat's own, or that of a helper which an agent has called. */
export class ThreadWorker {
  readonly threadId: string;
  work: ThreadWork = { state: "idle" };
  /** All that it has done for this turn: what helpers do begins with one of these. */
  readonly known = new Set<string>();
  /** Calls of the user's tools that go on. */
  readonly #calls = new Map<string, TurnItem>();
  readonly #items: ThreadItems;

  constructor(threadId: string, holder?: string) {
    this.threadId = threadId;
    this.#items = new ThreadItems(holder);
  }

  get isIdle(): boolean {
    return this.work.state === "idle";
  }

  /** It was told to begin, and hasn't. */
  get isExpected(): boolean {
    return this.work.state === "expected";
  }

  get openCalls(): Iterable<TurnItem> {
    return this.#calls.values();
  }

  hear(news: ThreadNews): TurnHappening[] {
    if (news.type === "turn-started") {
      // A review has two names, and only this one can be interrupted.
      this.work = { state: "running", turnId: news.turnId };
      this.known.add(news.turnId).add(news.rootTurnId);
    } else if (news.type === "turn-ended") {
      this.work = { state: "idle" };
    } else if (news.type === "item" || news.type === "delta" || news.type === "plan") {
      if (news.type === "item") this.#follow(news.item, news.isNew);
      return this.#items.hear(news);
    }
    return [];
  }

  #follow(item: TurnItem, isNew: boolean): void {
    if (item.type === "mcpToolCall" && isNew) this.#calls.set(item.id, item);
    else this.#calls.delete(item.id);
  }
}

/** A helper shows as one item of the turn, which holds all that it does. */
export class HelperWorker extends ThreadWorker {
  readonly cardId: string;
  /** What it has said, message by message. */
  readonly #said = new Map<string, string>();
  #isShown = false;
  readonly #line: CodexLine;

  constructor(threadId: string, line: CodexLine) {
    const cardId = `agent-${threadId}`;
    super(threadId, cardId);
    this.cardId = cardId;
    this.#line = line;
    this.work = { state: "expected" };
  }

  override hear(news: ThreadNews): TurnHappening[] {
    const changes = this.#changesBy(news);
    const isFirst = !this.#isShown;
    const card = changes || isFirst ? [this.card(changes)] : [];
    return [...card, ...super.hear(news)];
  }

  /** The helper's item with what is new of it. */
  card(changes: Partial<TurnItem> & Record<string, unknown> = {}): TurnHappening {
    const first = !this.#isShown && {
      threadId: this.threadId,
      agent: this.#line,
      name: "Working agent",
      status: "inProgress",
      startedAt: new Date().toISOString(),
    };
    this.#isShown = true;
    const item = { ...first, ...changes, id: this.cardId, type: "collaborationAgent" };
    return { type: "item", item };
  }

  #changesBy(news: ThreadNews): (Partial<TurnItem> & Record<string, unknown>) | undefined {
    switch (news.type) {
      case "turn-started":
        return { status: "inProgress", agentTurnId: news.turnId };
      case "turn-ended": {
        const { status, error } = news;
        return { status, completedAt: new Date().toISOString(), ...(error && { error }) };
      }
      case "usage":
        return { usage: news.usage };
      case "error":
        return news.willRetry ? { retry: news.message } : { error: news.message };
      case "item":
        return this.#wordsIn(news.item);
      default:
        return undefined;
    }
  }

  #wordsIn({ id, type, text, content }: TurnItem) {
    if (type === "userMessage" && Array.isArray(content)) {
      const parts = content.flatMap((part) =>
        isRecord(part) && typeof part.text === "string" ? part.text : [],
      );
      return { prompt: parts.join("\n") };
    }
    if (type !== "agentMessage" || !text) return undefined;
    this.#said.set(id, text);
    return { text: [...this.#said.values()].join("\n\n") };
  }
}
