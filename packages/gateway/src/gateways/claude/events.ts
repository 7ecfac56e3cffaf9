import type { AnswerUsage } from "../../gemini/answer.ts";
import type { AnswerPart } from "../answer.ts";

export interface ClaudeEvent {
  type: string;
  [more: string]: unknown;
}

type BlockType = "text" | "thinking";

const noUsage: AnswerUsage = { input: 0, cachedInput: 0, output: 0, reasoning: 0, total: 0 };

/** Writes an answer as Claude Code reads it: blocks one after the other, each in its pieces. */
export class ClaudeEvents {
  readonly #model: string;
  #usage = noUsage;
  #hasBegun = false;
  #index = -1;
  #open: BlockType | undefined;
  #hasCalls = false;

  constructor(model: string) {
    this.#model = model;
  }

  *write(part: AnswerPart): Generator<ClaudeEvent, void> {
    if (part.type === "usage") this.#usage = part.usage;
    if (!this.#hasBegun) yield this.#begin();
    if (part.type === "text") {
      yield* this.#enter("text");
      yield this.#delta({ type: "text_delta", text: part.text });
    } else if (part.type === "thought") {
      yield* this.#think(part.text, part.kept);
    } else if (part.type === "call") {
      this.#hasCalls = true;
      const { id, tool, args } = part;
      yield* this.#whole({ type: "tool_use", id, name: tool.name, input: {} }, args);
    } else if (part.type === "search" && part.entry.status !== "inProgress") {
      yield* this.#search(part.entry);
    } else if (part.type === "end") {
      yield* this.#end(part.reason === "length" ? "max_tokens" : "end_turn");
    }
  }

  #begin(): ClaudeEvent {
    this.#hasBegun = true;
    const message = {
      id: `msg_${crypto.randomUUID().replaceAll("-", "")}`,
      type: "message",
      role: "assistant",
      model: this.#model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: this.#tokens(),
    };
    return { type: "message_start", message };
  }

  *#enter(type: BlockType): Generator<ClaudeEvent, void> {
    if (this.#open === type) return;
    yield* this.#leave();
    const block = type === "text" ? { type, text: "" } : { type, thinking: "", signature: "" };
    yield this.#start(block);
    this.#open = type;
  }

  *#leave(): Generator<ClaudeEvent, void> {
    if (this.#open) yield { type: "content_block_stop", index: this.#index };
    this.#open = undefined;
  }

  #start(content_block: object): ClaudeEvent {
    this.#index += 1;
    return { type: "content_block_start", index: this.#index, content_block };
  }

  #delta(delta: object): ClaudeEvent {
    return { type: "content_block_delta", index: this.#index, delta };
  }

  /** What is kept in a thought ends its block: the next thought has something of its own to keep. */
  *#think(thinking: string, signature: string | undefined): Generator<ClaudeEvent, void> {
    if (!thinking && !signature) return;
    yield* this.#enter("thinking");
    if (thinking) yield this.#delta({ type: "thinking_delta", thinking });
    if (!signature) return;
    yield this.#delta({ type: "signature_delta", signature });
    yield* this.#leave();
  }

  *#whole(block: object, input?: object): Generator<ClaudeEvent, void> {
    yield* this.#leave();
    yield this.#start(block);
    if (input) yield this.#delta({ type: "input_json_delta", partial_json: JSON.stringify(input) });
    yield { type: "content_block_stop", index: this.#index };
  }

  *#search({ id, queries, sources }: Extract<AnswerPart, { type: "search" }>["entry"]) {
    const call = { type: "server_tool_use", id: `srvtoolu_${id}`, name: "web_search", input: {} };
    yield* this.#whole(call, { query: queries?.join(" · ") ?? "" });
    const content = sources.map(({ url, title = url }) => {
      return { type: "web_search_result", url, title, encrypted_content: "", page_age: null };
    });
    yield* this.#whole({ type: "web_search_tool_result", tool_use_id: call.id, content });
  }

  *#end(reason: string): Generator<ClaudeEvent, void> {
    yield* this.#leave();
    const stop_reason = this.#hasCalls && reason === "end_turn" ? "tool_use" : reason;
    yield {
      type: "message_delta",
      delta: { stop_reason, stop_sequence: null },
      usage: this.#tokens(),
    };
    yield { type: "message_stop" };
  }

  /** Claude's input tokens are those that no cache had. */
  #tokens() {
    const { input, cachedInput, output } = this.#usage;
    return {
      input_tokens: input - cachedInput,
      cache_read_input_tokens: cachedInput,
      cache_creation_input_tokens: 0,
      output_tokens: output,
    };
  }
}
