import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import type { AnswerUsage } from "../../gemini/answer.ts";
import type { AnswerPart } from "../answer.ts";
import type { AgentTool } from "../translation.ts";

export interface CodexEvent {
  type: string;
  [more: string]: unknown;
}

type Item = Record<string, unknown> & { type: string; id: string };

interface OpenItem {
  type: "message" | "reasoning";
  id: string;
  text: string;
}

const newId = (prefix: string) => `${prefix}_${crypto.randomUUID().replaceAll("-", "")}`;

/** Writes an answer as Codex reads it: items one after the other, each in its pieces and then whole. */
export class CodexEvents {
  readonly #id = newId("resp");
  #usage: AnswerUsage | undefined;
  #hasBegun = false;
  #index = -1;
  /** The text or thought that is being written. */
  #open: OpenItem | undefined;

  *write(part: AnswerPart): Generator<CodexEvent, void> {
    if (!this.#hasBegun) yield { type: "response.created", response: { id: this.#id } };
    this.#hasBegun = true;
    if (part.type === "usage") this.#usage = part.usage;
    else if (part.type === "text") yield* this.#say(part.text);
    else if (part.type === "thought") yield* this.#think(part.text, part.kept);
    else if (part.type === "call") yield* this.#whole(callItem(part.id, part.tool, part.args));
    else if (part.type === "search") yield* this.#search(part.entry);
    else yield* this.#end(part.reason);
  }

  *#say(delta: string): Generator<CodexEvent, void> {
    const item = yield* this.#enter("message");
    item.text += delta;
    yield { type: "response.output_text.delta", ...this.#place(item), delta };
  }

  *#think(delta: string, kept: string | undefined): Generator<CodexEvent, void> {
    if (!delta && !kept) return;
    const item = yield* this.#enter("reasoning");
    item.text += delta;
    const place = { ...this.#place(item), summary_index: 0 };
    if (delta) yield { type: "response.reasoning_summary_text.delta", ...place, delta };
    // The next thought has something of its own to keep.
    if (kept) yield* this.#leave(kept);
  }

  #place({ id }: { id: string }) {
    return { output_index: this.#index, item_id: id };
  }

  *#enter(type: OpenItem["type"]): Generator<CodexEvent, OpenItem> {
    if (this.#open?.type === type) return this.#open;
    yield* this.#leave();
    this.#open = { type, id: newId(type === "message" ? "msg" : "rs"), text: "" };
    yield this.#added(writtenItem({ ...this.#open, text: "" }));
    return this.#open;
  }

  *#leave(kept?: string): Generator<CodexEvent, void> {
    if (this.#open) yield this.#done(writtenItem(this.#open, kept));
    this.#open = undefined;
  }

  #added(item: Item): CodexEvent {
    this.#index += 1;
    return { type: "response.output_item.added", output_index: this.#index, item };
  }

  #done(item: Item): CodexEvent {
    return { type: "response.output_item.done", output_index: this.#index, item };
  }

  *#whole(item: Item): Generator<CodexEvent, void> {
    yield* this.#leave();
    yield this.#added(item);
    yield this.#done(item);
  }

  *#search({ id, query, queries, status }: WebSearchEntry): Generator<CodexEvent, void> {
    const action = { type: "search", query, queries };
    const isOver = status !== "inProgress";
    const item = {
      type: "web_search_call",
      id,
      status: isOver ? "completed" : "in_progress",
      action,
    };
    if (!isOver) yield* this.#leave();
    yield isOver ? this.#done(item) : this.#added(item);
  }

  *#end(reason: string): Generator<CodexEvent, void> {
    yield* this.#leave();
    const usage = this.#usage && tokensOf(this.#usage);
    yield reason === "length"
      ? failedResponse("Zundra reached the model output limit.")
      : { type: "response.completed", response: { id: this.#id, usage } };
  }
}

/** This one code ends a turn at once, with our text; after all others Codex tries again. */
export function failedResponse(message: string, code = "invalid_prompt"): CodexEvent {
  return { type: "response.failed", response: { id: newId("resp"), error: { code, message } } };
}

function writtenItem({ type, id, text }: OpenItem, kept?: string): Item {
  if (type === "message") {
    const content = text ? [{ type: "output_text", text, annotations: [] }] : [];
    return { type, id, role: "assistant", content };
  }
  const summary = text ? [{ type: "summary_text", text }] : [];
  return { type, id, summary, ...(kept && { encrypted_content: kept }) };
}

function callItem(call_id: string, tool: AgentTool, args: Record<string, unknown>): Item {
  const { name, namespace, takesText } = tool;
  if (takesText) {
    const input = typeof args.input === "string" ? args.input : JSON.stringify(args);
    return { type: "custom_tool_call", id: newId("ctc"), call_id, name, input };
  }
  const item = { type: "function_call", id: newId("fc"), call_id, name };
  return { ...item, ...(namespace && { namespace }), arguments: JSON.stringify(args) };
}

function tokensOf({ input, cachedInput, output, reasoning, total }: AnswerUsage) {
  return {
    input_tokens: input,
    input_tokens_details: { cached_tokens: cachedInput },
    output_tokens: output,
    output_tokens_details: { reasoning_tokens: reasoning },
    total_tokens: total,
  };
}
