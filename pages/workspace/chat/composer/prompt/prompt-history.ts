import type { TurnRecord } from "@zundra/protocol/records/turn";
import { activityText } from "@zundra/protocol/turn-text";

/** What the user has asked in a chat, the newest last. */
function promptsOf(turns: readonly TurnRecord[]): string[] {
  const texts = turns
    .flatMap(({ items }) => items)
    .filter(({ type }) => type === "userMessage")
    .map(activityText)
    .filter(Boolean);
  return texts.filter((text, index) => text !== texts[index - 1]);
}

/** Brings back what was asked before, as a shell does. */
export class PromptHistory {
  #prompts: readonly string[] = [];
  /** Of the prompt that is shown; -1 while the user writes. */
  #place = -1;

  /** The one before, if there is one to show. Nothing that the user has written gives way to it. */
  older(draft: string, turns: readonly TurnRecord[]): string | undefined {
    if (this.#place < 0) {
      if (draft !== "") return undefined;
      this.#prompts = promptsOf(turns);
      this.#place = this.#prompts.length;
    } else if (draft.includes("\n")) return undefined;
    this.#place = Math.max(0, this.#place - 1);
    if (this.#prompts.length === 0) this.leave();
    return this.#prompts[this.#place];
  }

  /** The one after; behind the newest lies the empty draft from which all began. */
  newer(draft: string): string | undefined {
    if (this.#place < 0 || draft.includes("\n")) return undefined;
    this.#place += 1;
    if (this.#place < this.#prompts.length) return this.#prompts[this.#place];
    this.leave();
    return "";
  }

  leave(): void {
    this.#place = -1;
  }
}
