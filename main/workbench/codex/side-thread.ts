import type { SideAnswer } from "../turns/runtime-contract.ts";
import type { ThreadNews } from "./thread-news.ts";

/** The answer to one question in a thread of its own. */
export class SideThread {
  readonly answer: Promise<SideAnswer>;
  #text = "";
  #thought = "";
  #usage: unknown;
  #turnId: string | undefined;
  readonly #onDelta: (text: string) => void;
  readonly #onThoughtDelta: (text: string) => void;
  #resolve: (answer: SideAnswer) => void = () => {};
  #reject: (error: Error) => void = () => {};

  constructor(onDelta: (text: string) => void, onThoughtDelta: (text: string) => void) {
    this.#onDelta = onDelta;
    this.#onThoughtDelta = onThoughtDelta;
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
      this.#onThoughtDelta(news.delta);
    }
    if (news.type === "item" && !news.isNew && news.item.type === "agentMessage" && !this.#text) {
      this.#say(news.item.text ?? "");
    }
    if (news.type === "turn-ended") {
      this.#turnId = undefined;
      if (news.status === "failed") this.fail(new Error(news.error ?? "Side question failed."));
      else this.#resolve({ text: this.#text, thought: this.#thought, usage: this.#usage });
    }
  }

  fail(error: Error): void {
    this.#reject(error);
  }

  #say(text: string): void {
    if (!text) return;
    this.#text += text;
    this.#onDelta(text);
  }
}
