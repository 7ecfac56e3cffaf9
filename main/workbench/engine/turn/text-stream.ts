import type { TurnItem } from "@zundra/protocol/records/turn";
import type { TurnHappening } from "../../contracts/runtime-contract.ts";
import {
  isZundraStreamInterruptionNotice,
  possibleZundraResponseError,
  stripZundraStreamInterruption,
  zundraResponseError,
} from "../response-errors.ts";

type Kind = "text" | "reasoning";

interface OpenText {
  kind: Kind;
  /** The engine's own name for the message. */
  messageId: unknown;
  /** Once the transcript shows it. */
  itemId?: string;
  /** What may still turn out to be no answer but a failure that the engine reports as one. */
  held: string;
  isFailure: boolean;
}

export interface TextStreamOptions {
  turnId: string;
  tell: (happening: TurnHappening) => void;
  /** The engine has reported a failure as if its model had said it. */
  onFailure: (marker: string) => void;
}

/** In characters. */
const longestHeld = 160;
const longestFailure = 512;

const itemTypes = { text: "agentMessage", reasoning: "reasoning" } as const;

/** Brings what the agent says and thinks into the transcript while it is written: one item at a time. */
export class TextStream {
  readonly #options: TextStreamOptions;
  #open: OpenText | undefined;

  constructor(options: TextStreamOptions) {
    this.#options = options;
  }

  add(kind: Kind, delta: string, messageId?: unknown): void {
    const text = kind === "text" ? this.#withoutInterruption(delta) : delta;
    if (text === "") return;
    if (this.#open?.kind !== kind || this.#open.messageId !== messageId) this.close();
    this.#open ??= { kind, messageId, held: "", isFailure: false };
    const open = this.#open;
    if (kind === "reasoning" || open.itemId !== undefined) {
      this.#show(open, text);
      return;
    }
    if (open.isFailure && open.held.length >= longestFailure) return;
    open.held += text;
    this.#judge(open);
  }

  close(status: TurnItem["status"] = "completed"): void {
    const open = this.#open;
    if (!open) return;
    if (open.held && !open.isFailure) this.#show(open, open.held);
    this.#open = undefined;
    if (open.itemId === undefined) return;
    this.#options.tell({
      type: "item",
      item: { id: open.itemId, type: itemTypes[open.kind], status },
    });
  }

  /** Holds a beginning back until it is known what it is. */
  #judge(open: OpenText): void {
    if (isZundraStreamInterruptionNotice(open.held)) {
      open.held = this.#withoutInterruption(open.held);
      if (open.held === "") return;
    }
    const failure = zundraResponseError(open.held);
    if (failure !== undefined) {
      open.isFailure = true;
      this.#options.onFailure(failure);
      return;
    }
    const mayBeFailure = open.held.length < longestHeld && possibleZundraResponseError(open.held);
    if (open.isFailure || mayBeFailure) return;
    const { held } = open;
    open.held = "";
    this.#show(open, held);
  }

  #show(open: OpenText, delta: string): void {
    const { turnId, tell } = this.#options;
    const { kind } = open;
    if (open.itemId === undefined) {
      open.itemId = `${turnId}-${kind}-${crypto.randomUUID()}`;
      const content = kind === "text" ? { text: "" } : { summary: [""] };
      const type = itemTypes[kind];
      tell({ type: "item", item: { id: open.itemId, type, status: "inProgress", ...content } });
    }
    tell({ type: "delta", itemId: open.itemId, kind, delta });
  }

  waitForNetwork(isThere: boolean): void {
    this.#recover(isThere ? "retrying" : "offline");
  }

  /** The engine goes on where its stream broke off, so what was said before stays. */
  #withoutInterruption(text: string): string {
    const { cleaned, stripped } = stripZundraStreamInterruption(text);
    if (!stripped) return text;
    this.#recover("retrying");
    return cleaned;
  }

  #recover(recovery: "retrying" | "offline"): void {
    if (this.#open?.itemId !== undefined) this.close();
    this.#options.tell({ type: "recovery", recovery });
  }
}
