import type { TurnItem } from "@zundra/protocol/records/turn";
import { withoutToolDefinitions } from "@zundra/protocol/turn-text";
import { isRecord } from "@zundra/protocol/values";
import type { TurnHappening } from "../contracts/runtime-contract.ts";
import { callFields, isPlanTool, planOf, resultFields, resultText } from "./call-items.ts";
import type { CallResult, ClaudeNews, SaidBlock } from "./claude-news.ts";

type NewsOf<Type extends ClaudeNews["type"]> = Extract<ClaudeNews, { type: Type }>;
export type ItemNews = NewsOf<
  "message" | "piece" | "call-begun" | "said" | "results" | "task" | "compacted" | "retry"
>;

/** A text or thought while it is written. */
interface OpenText {
  id: string;
  messageId: string;
  type: "agentMessage" | "reasoning";
}

/** A call that the transcript shows. */
interface ShownCall {
  item: TurnItem;
  /** The helper that made it. */
  helper: string | undefined;
}

const itemTypes = { text: "agentMessage", reasoning: "reasoning" } as const;

/**
 * What Claude Code's work looks like in the transcript. Text is shown while it is written, and once more when
 * it is whole; what a helper does stands in the item of the call that began its work.
 */
export class ClaudeTurnItems {
  /** Which answer is being written, by helper; "" is the chat's own agent. */
  readonly #messages = new Map<string, string>();
  #open: (OpenText & { helper: string | undefined })[] = [];
  readonly #calls = new Map<string, ShownCall>();
  /** Calls by the tasks that they began. */
  readonly #tasks = new Map<string, string>();

  hear(news: ItemNews): TurnHappening[] {
    switch (news.type) {
      case "message":
        this.#messages.set(news.helper ?? "", news.messageId);
        return [];
      case "piece":
        return this.#grow(news);
      case "call-begun":
        return isPlanTool(news.name) ? [] : this.#showCall(news.id, news.name, {}, news.helper);
      case "said":
        return news.blocks.flatMap((block, place) => this.#say(news, block, place));
      case "results":
        return news.results.flatMap((result) => this.#end(result));
      case "task":
        return this.#follow(news);
      case "compacted":
        return [this.#tell({ id: news.id, type: "contextCompaction", status: "completed" })];
      default:
        // The answer begins anew, under another name.
        this.#open = this.#open.filter(({ helper }) => helper !== undefined);
        return [{ type: "recovery", recovery: news.isOffline ? "offline" : "retrying" }];
    }
  }

  #grow({ index, kind, text, helper }: NewsOf<"piece">): TurnHappening[] {
    // Thoughts without a word carry only a signature.
    if (text === "") return [];
    const messageId = this.#messages.get(helper ?? "") ?? "";
    const id = `${messageId}-${index}`;
    const growth = { type: "delta", itemId: id, kind, delta: text, ...inHelper(helper) } as const;
    if (this.#open.some((open) => open.id === id)) return [growth];
    const type = itemTypes[kind];
    this.#open.push({ id, messageId, type, helper });
    return [...this.#card(helper), this.#tell({ id, type, status: "inProgress" }, helper), growth];
  }

  #say(
    { id, messageId, helper }: NewsOf<"said">,
    block: SaidBlock,
    place: number,
  ): TurnHappening[] {
    if (block.type === "call") return this.#call(block, helper);
    const type = itemTypes[block.type];
    // Blocks become whole in the order in which they were written. Some thoughts never do.
    const open = this.#open.find(
      (open) => open.type === type && open.messageId === messageId && open.helper === helper,
    );
    this.#open = this.#open.filter((other) => other !== open);
    if (!open && block.text === "") return [];
    const item = {
      id: open?.id ?? `${id}-${place}`,
      type,
      status: "completed",
      ...(block.text !== "" && wordsOf(block)),
    };
    return [...this.#card(helper), this.#tell(item, helper)];
  }

  #call({ id, name, input }: Extract<SaidBlock, { type: "call" }>, helper: string | undefined) {
    if (!isPlanTool(name)) return this.#showCall(id, name, input, helper);
    const plan = planOf(input);
    const isDone = plan.every(({ status }) => status === "completed");
    const status = isDone ? "completed" : "inProgress";
    const item: TurnItem = { id: `${helper ?? "turn"}-plan`, type: "plan", plan, status };
    return [...this.#card(helper), this.#tell(item, helper)];
  }

  #showCall(
    id: string,
    name: string,
    input: Record<string, unknown>,
    helper: string | undefined,
  ): TurnHappening[] {
    const fields = callFields(name, input);
    // Pages tell how long helpers and tool servers take.
    const isTimed = fields.type === "collaborationAgent" || name.startsWith("mcp__");
    const startedAt = this.#calls.get(id)?.item.startedAt ?? new Date().toISOString();
    const item: TurnItem = { id, status: "inProgress", ...fields, ...(isTimed && { startedAt }) };
    this.#calls.set(id, { item, helper });
    return [...this.#card(helper), this.#tell(item, helper)];
  }

  /** The item that holds what a helper does; usually its call has made it already. */
  #card(helper: string | undefined): TurnHappening[] {
    if (helper === undefined || this.#calls.has(helper)) return [];
    return this.#showCall(helper, "Agent", {}, undefined);
  }

  #end(result: CallResult): TurnHappening[] {
    const call = this.#calls.get(result.callId);
    if (!call) return [];
    const { item } = call;
    if (item.type !== "collaborationAgent") return this.#change(call, resultFields(item, result));
    const { isError, content, details } = result;
    // It works on beside the agent, and a task tells its end.
    if (details.status === "async_launched") return [];
    const text = reportOf(details) ?? item.text ?? "";
    if (!isError) return this.#change(call, helperEnd("completed", text));
    return this.#change(call, {
      ...helperEnd("failed", text),
      error: resultText(content) || "Tool failed",
    });
  }

  #follow({ taskId, callId, description, state, summary }: NewsOf<"task">): TurnHappening[] {
    const id = callId ?? this.#tasks.get(taskId) ?? `claude-task-${taskId}`;
    this.#tasks.set(taskId, id);
    const isNew = !this.#calls.has(id);
    const shown = isNew ? this.#showCall(id, "Agent", { description }, undefined) : [];
    const call = this.#calls.get(id);
    if (call?.item.type !== "collaborationAgent") return [];
    // Questions of the helper name it by its task.
    if (state === "started") return [...shown, ...this.#change(call, { threadId: taskId })];
    if (state === "stopped") return shown;
    return [...shown, ...this.#change(call, helperEnd(state, summary || (call.item.text ?? "")))];
  }

  #change(call: ShownCall, fields: Partial<TurnItem>): TurnHappening[] {
    const { completedAt = fields.completedAt } = call.item;
    call.item = { ...call.item, ...fields, ...(completedAt && { completedAt }) };
    const { id, type } = call.item;
    return [this.#tell({ ...fields, id, type }, call.helper)];
  }

  #tell(item: TurnItem, helper?: string): TurnHappening {
    return { type: "item", item, ...inHelper(helper) };
  }
}

const inHelper = (helper: string | undefined) => (helper === undefined ? {} : { in: helper });

function wordsOf({ type, text }: Extract<SaidBlock, { text: string }>): Partial<TurnItem> {
  return type === "text" ? { text: withoutToolDefinitions(text) } : { summary: [text] };
}

const helperEnd = (status: "completed" | "failed", text: string): Partial<TurnItem> => ({
  status,
  text,
  completedAt: new Date().toISOString(),
});

/** What the helper said last, without what the tool writes around it for the agent. */
function reportOf({ content }: Record<string, unknown>): string | undefined {
  const parts = Array.isArray(content) ? content.filter(isRecord) : [];
  const text = parts.at(-1)?.text;
  return typeof text === "string" ? text : undefined;
}
