import type { TurnItem } from "@zundra/protocol/records/turn";
import { textOf } from "@zundra/protocol/values";
import type { TurnHappening } from "../../turns/runtime-contract.ts";
import type { HookEvent } from "../home/records.ts";

export interface HelpersOptions {
  turnId: string;
  /** The conversation of the chat's own agent. */
  rootId: () => string;
  tell: (happening: TurnHappening) => void;
}

/** Agents that the chat's own agent has started. Each has a conversation of its own, and an item that holds its steps. */
export class Helpers {
  readonly #options: HelpersOptions;
  /** By conversation. */
  readonly #items = new Map<string, TurnItem>();
  /** Which conversation made which call, the root's included. */
  readonly #owners = new Map<string, string>();

  constructor(options: HelpersOptions) {
    this.#options = options;
  }

  has(conversationId: unknown): boolean {
    return typeof conversationId === "string" && this.#items.has(conversationId);
  }

  own(callId: string, conversationId: string): void {
    this.#owners.set(callId, conversationId);
  }

  /** The helper's conversation; nothing for a call of the chat's own agent. */
  ownerOf(callId: string): string | undefined {
    const owner = this.#owners.get(callId);
    return owner === this.#options.rootId() ? undefined : owner;
  }

  /** The item that holds the call. */
  readonly holderOf = (callId: string): string | undefined => {
    const owner = this.ownerOf(callId);
    return owner === undefined ? undefined : this.#items.get(owner)?.id;
  };

  /** Something happened in a helper's conversation. */
  hear({ event, conversationId, model, fullyIdle, failed, tool, result }: HookEvent): void {
    const known = this.#items.get(conversationId);
    const item = known ?? this.#begin(conversationId, model);
    const before = { ...item };
    if (event === "PreInvocation" && item.status !== "inProgress") {
      item.status = "inProgress";
      delete item.completedAt;
    }
    if (event === "Stop" && fullyIdle === true) {
      item.status = failed ? "failed" : "completed";
      item.completedAt ??= new Date().toISOString();
    }
    if (event === "PostToolUse" && tool === "finish" && result !== undefined) {
      item.text = textOf(result) || JSON.stringify(result, undefined, 2);
    }
    const hasChanged = item.status !== before.status || item.text !== before.text;
    if (!known || hasChanged) this.#show(item);
  }

  /** Ends those that still work. */
  close(status: "interrupted" | "failed"): void {
    for (const item of this.#items.values()) {
      if (item.status !== "inProgress") continue;
      Object.assign(item, { status, completedAt: new Date().toISOString() });
      this.#show(item);
    }
  }

  #begin(conversationId: string, model: unknown): TurnItem {
    const { turnId, rootId } = this.#options;
    const item = {
      id: `${turnId}-child-${conversationId}`,
      type: "collaborationAgent",
      name: "Zundra agent",
      parentThreadId: rootId(),
      childThreadId: conversationId,
      // By this a question finds the helper that asks it.
      threadId: conversationId,
      status: "inProgress",
      startedAt: new Date().toISOString(),
      ...(typeof model === "string" && { model }),
    };
    this.#items.set(conversationId, item);
    return item;
  }

  #show(item: TurnItem): void {
    this.#options.tell({ type: "item", item: { ...item } });
  }
}
