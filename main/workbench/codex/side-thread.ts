import type { TurnItem } from "@zundra/protocol/records/turn";
import type { SideAnswer } from "../contracts/runtime-contract.ts";
import type { ThreadNews } from "./thread-news.ts";

/** All that an agent may do in a thread that only writes. */
const writing = new Set(["userMessage", "agentMessage", "reasoning"]);

export interface SideThreadOptions {
  onDelta?: (text: string) => void;
  onThoughtDelta?: (text: string) => void;
  /** Whatever the agent does besides ends the thread as failed, and only its last message counts. */
  onlyWrites?: boolean;
}

/** The answer to one question in a thread of its own. */
export class SideThread {
  readonly answer: Promise<SideAnswer>;
  #text = "";
  #thought = "";
  #usage: unknown;
  #turnId: string | undefined;
  readonly #options: SideThreadOptions;
  #resolve: (answer: SideAnswer) => void = () => {};
  #reject: (error: Error) => void = () => {};

  constructor(options: SideThreadOptions) {
    this.#options = options;
    this.answer = new Promise((resolve, reject) => {
      this.#resolve = resolve;
      this.#reject = reject;
    });
    // Whoever waits for it hears of a failure; there may be nobody yet.
    this.answer.catch(() => {});
  }

  /** What the tool calls its work, as long as it works. */
  get turnId(): string | undefined {
    return this.#turnId;
  }

  hear(news: ThreadNews): void {
    if (news.type === "turn-started") this.#turnId = news.turnId;
    if (news.type === "usage") this.#usage = news.usage.last ?? news.usage;
    if (news.type === "delta" && news.kind === "text") this.#say(news.delta);
    if (news.type === "delta" && news.kind === "reasoning") {
      this.#thought += news.delta;
      this.#options.onThoughtDelta?.(news.delta);
    }
    if (news.type === "item") this.#hearItem(news.item, news.isNew);
    if (news.type === "turn-ended") {
      this.#turnId = undefined;
      const hasFailed = this.#options.onlyWrites
        ? news.status !== "completed"
        : news.status === "failed";
      if (hasFailed) this.fail(new Error(news.error ?? "Side question failed."));
      else this.#resolve({ text: this.#text, thought: this.#thought, usage: this.#usage });
    }
  }

  /** The agent wants to be allowed something, or to know it. */
  hearQuestion(): void {
    if (this.#options.onlyWrites) this.fail(new Error("The agent asked instead of writing."));
  }

  #hearItem({ type, text = "", phase }: TurnItem, isNew: boolean): void {
    const { onlyWrites } = this.#options;
    if (onlyWrites && !writing.has(type)) {
      this.fail(new Error("The agent used a tool instead of writing."));
    }
    if (isNew || type !== "agentMessage") return;
    if (!onlyWrites && !this.#text) this.#say(text);
    if (onlyWrites && phase !== "commentary") this.#text = text;
  }

  fail(error: Error): void {
    this.#reject(error);
  }

  #say(text: string): void {
    if (!text) return;
    this.#text += text;
    this.#options.onDelta?.(text);
  }
}
