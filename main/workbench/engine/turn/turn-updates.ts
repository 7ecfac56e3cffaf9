import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import type { TurnHappening } from "../../contracts/runtime-contract.ts";
import type { Deliverables } from "./deliverables.ts";
import type { TextStream } from "./text-stream.ts";
import { itemStatus, readToolCall } from "./tool-call.ts";
import type { ToolCalls } from "./tool-calls.ts";

type Fields = Record<string, unknown>;

interface Compaction {
  status: string;
  summary: string;
  error?: string;
}

export interface TurnUpdatesOptions {
  turnId: string;
  text: TextStream;
  calls: ToolCalls;
  deliverables: Deliverables;
  tell: (happening: TurnHappening) => void;
}

const imageTypes: ReadonlySet<unknown> = new Set([
  "image/png",
  "image/jpeg",
  "image/webp",
  "image/gif",
]);
const longestId = 512;

/** What the engine tells of its work on the prompt, as items of the turn. What it tells wrongly is passed over. */
export class TurnUpdates {
  readonly #options: TurnUpdatesOptions;
  readonly #compactions = new Map<string, Compaction>();

  constructor(options: TurnUpdatesOptions) {
    this.#options = options;
  }

  hear(update: Fields): void {
    const { text, calls, deliverables } = this.#options;
    const { content, messageId } = update;
    const block = isRecord(content) ? content : {};
    const words = block.type === "text" ? textOf(block.text) : "";
    switch (update.sessionUpdate) {
      case "agent_message_chunk":
        if (block.type === "image") this.#showImage(block);
        else if (words) deliverables.say(words, messageId ?? undefined);
        break;
      case "agent_thought_chunk":
        text.add("reasoning", words, messageId ?? undefined);
        break;
      case "tool_call":
      case "tool_call_update": {
        const call = readToolCall(update);
        text.close();
        if (call) calls.update(call);
        break;
      }
      case "plan":
        text.close();
        if (Array.isArray(update.entries)) this.#showPlan(update.entries);
        break;
      case "compaction_update":
      case "compaction_summary_chunk":
        this.#compact(update, words);
    }
  }

  #showImage(block: Fields): void {
    if (typeof block.data !== "string" || !imageTypes.has(block.mimeType)) return;
    const { turnId, text, tell } = this.#options;
    text.close();
    const id = `${turnId}-image-${crypto.randomUUID()}`;
    const item = { id, type: "dynamicToolCall", name: "Image", status: "completed" };
    tell({ type: "item", item: { ...item, result: { content: [block] } } });
  }

  #showPlan(entries: unknown[]): void {
    const { turnId, tell } = this.#options;
    const plan = recordsIn(entries).map(({ content, status, priority }) => ({
      step: textOf(content),
      status: itemStatus(status) ?? textOf(status),
      ...(typeof priority === "string" && { priority }),
    }));
    const isDone = plan.every(({ status }) => status === "completed");
    const status = isDone ? "completed" : "inProgress";
    tell({ type: "item", item: { id: `${turnId}-plan`, type: "plan", plan, status } });
  }

  #compact(update: Fields, words: string): void {
    const { turnId, text, tell } = this.#options;
    const { compactionId: id, status, summary, error } = update;
    if (typeof id !== "string" || id === "" || id.length > longestId) return;
    text.close();
    const known = this.#compactions.get(id) ?? { status: "in_progress", summary: "" };
    this.#compactions.set(id, known);
    if (update.sessionUpdate === "compaction_summary_chunk") known.summary += words;
    else {
      if (typeof status === "string") known.status = status;
      if (Array.isArray(summary)) known.summary = textsIn(summary);
      if (typeof error === "string") known.error = error;
      else if (error === null) delete known.error;
    }
    const shown = known.status === "cancelled" ? "interrupted" : itemStatus(known.status);
    tell({
      type: "item",
      item: {
        id: `${turnId}-compact-${id}`,
        type: "contextCompaction",
        status: shown ?? "inProgress",
        text: known.summary,
        // The engine's own words for it may hold parts of the conversation.
        ...(known.error !== undefined && { error: "Zundra could not shorten this conversation." }),
      },
    });
  }
}

const textsIn = (blocks: unknown[]) =>
  recordsIn(blocks)
    .map((block) => (block.type === "text" ? textOf(block.text) : ""))
    .join("");
