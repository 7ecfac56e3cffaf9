import type { TurnItem } from "@zundra/protocol/records/turn";
import { textOf } from "@zundra/protocol/values";
import type { TurnHappening } from "../../contracts/runtime-contract.ts";
import type { HookEvent } from "../home/records.ts";
import { toolItemId } from "./tool-item.ts";

export interface HelpersOptions {
  turnId: string;
  /** The conversation of the chat's own agent. */
  rootId: () => string;
  tell: (happening: TurnHappening) => void;
}

interface Helper {
  item: TurnItem;
  /** The item of the helper that has started this one. */
  holder: string | undefined;
}

/** Agents that the chat's own agent has started. Each has a conversation of its own, and an item that holds its steps. */
export class Helpers {
  readonly #options: HelpersOptions;
  readonly #byConversation = new Map<string, Helper>();
  /** By the call that has started it. */
  readonly #byCall = new Map<string, Helper>();
  /** Calls for helpers from which nothing was heard yet, with their tasks. */
  readonly #expected = new Map<string, string>();
  /** Which conversation made which call, the root's included. */
  readonly #owners = new Map<string, string>();

  constructor(options: HelpersOptions) {
    this.#options = options;
  }

  has(conversationId: unknown): boolean {
    return typeof conversationId === "string" && this.#byConversation.has(conversationId);
  }

  readonly conversations = (): string[] => [...this.#byConversation.keys()];

  /** The conversation of the helper that the call has started. */
  conversationOf(callId: string): string | undefined {
    return this.startedBy(callId)?.threadId;
  }

  statusOf(conversationId: string): string | undefined {
    return this.#byConversation.get(conversationId)?.item.status;
  }

  /** Something was learnt of a helper, or all of its steps. What is undefined is no longer so. */
  change(conversationId: string, { items, ...fields }: Record<string, unknown>): void {
    const helper = this.#byConversation.get(conversationId);
    if (!helper) return;
    Object.assign(helper.item, fields);
    const { item } = helper;
    if (item.status !== "inProgress") item.completedAt ??= new Date().toISOString();
    this.#show(helper, items === undefined ? {} : { items: items as TurnItem[] });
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
    return owner === undefined ? undefined : this.#byConversation.get(owner)?.item.id;
  };

  readonly wasStopped = (callId: string): boolean =>
    this.statusOf(this.ownerOf(callId) ?? "") === "interrupted";

  /** The call is about to start a helper. */
  expect(callId: string, task: string): void {
    this.#expected.set(callId, task);
  }

  /** Whether only its task can tell which call has started the helper. */
  isUnclear(conversationId: string): boolean {
    return !this.has(conversationId) && this.#expected.size > 1;
  }

  /** The call has started none. */
  forget(callId: string): void {
    this.#expected.delete(callId);
  }

  /** The helper that the call has started, and that may work on when the call has ended. */
  readonly startedBy = (callId: string): TurnItem | undefined => this.#byCall.get(callId)?.item;

  /** Something happened in a helper's conversation. `task` is what the helper was told, where that is known. */
  hear(happened: HookEvent, task?: string): void {
    const { event, conversationId, fullyIdle, failed, tool, result } = happened;
    const known = this.#byConversation.get(conversationId);
    const helper = known ?? this.#begin(happened, task);
    const { item } = helper;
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
    if (!known || hasChanged) this.#show(helper);
  }

  /** Ends those that still work. */
  close(status: "interrupted" | "failed"): void {
    for (const helper of this.#byConversation.values()) {
      if (helper.item.status !== "inProgress") continue;
      Object.assign(helper.item, { status, completedAt: new Date().toISOString() });
      this.#show(helper);
    }
  }

  #begin({ conversationId, model }: HookEvent, task: string | undefined): Helper {
    const { turnId, rootId } = this.#options;
    const callId = this.#callFor(task);
    const item = {
      ...(callId === undefined
        ? { id: `${turnId}-child-${conversationId}`, name: "Zundra agent" }
        : { id: toolItemId(turnId, callId) }),
      type: "collaborationAgent",
      parentThreadId: rootId(),
      childThreadId: conversationId,
      // By this a question finds the helper that asks it.
      threadId: conversationId,
      status: "inProgress",
      startedAt: new Date().toISOString(),
      ...(typeof model === "string" && { model }),
    };
    const helper = { item, holder: callId === undefined ? undefined : this.holderOf(callId) };
    this.#byConversation.set(conversationId, helper);
    if (callId !== undefined) this.#byCall.set(callId, helper);
    return helper;
  }

  /** The engine doesn't say which call a helper belongs to. One of which that stays unclear stands beside its call. */
  #callFor(task: string | undefined): string | undefined {
    const expected = [...this.#expected];
    const isTold = ([, told]: [string, string]) => told !== "" && task?.includes(told) === true;
    const [callId] = (expected.length === 1 ? expected[0] : expected.find(isTold)) ?? [];
    if (callId === undefined) this.#expected.clear();
    else this.#expected.delete(callId);
    return callId;
  }

  #show({ item, holder }: Helper, more: Partial<TurnItem> = {}): void {
    this.#options.tell({
      type: "item",
      item: { ...item, ...more },
      ...(holder !== undefined && { in: holder }),
    });
  }
}
