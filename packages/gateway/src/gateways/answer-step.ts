import {
  type AnswerUsage,
  type GeminiPiece,
  type Grounding,
  readAnswer,
} from "../gemini/answer.ts";
import { agentCallId } from "../gemini/call-ids.ts";
import type { GeminiContent, GeminiPart } from "../gemini/content.ts";
import { InteractionsError } from "../gemini/failure.ts";
import { readInteraction } from "../gemini/interaction-answer.ts";
import { type Keepsake, seal } from "../gemini/signatures.ts";
import { begunSearch, queriesOf, searchReport } from "../gemini/web-search.ts";
import type { AnswerOptions, AnswerPart } from "./answer.ts";
import { type AgentTool, unpack } from "./translation.ts";

/** The model declined; to ask it again is no use. */
export class RefusedAnswerError extends Error {
  override name = "RefusedAnswerError";
}

const faulty = ["MALFORMED_FUNCTION_CALL", "UNEXPECTED_TOOL_CALL", "MALFORMED_RESPONSE", "OTHER"];

/** One answer of the model, with the searches that it asks for. */
export class AnswerStep {
  reason = "";
  /** Neither a word nor a call came. */
  isSilent = true;
  readonly #options: AnswerOptions;
  readonly #before: readonly GeminiContent[];
  /** What the model said and found, for the case that it goes on from there. */
  readonly #said: GeminiPart[] = [];
  readonly #found: GeminiPart[] = [];
  /** From the first search on, calls wait for the end: what was found belongs before them. */
  readonly #held: GeminiPart[] = [];
  #hasAgentCalls = false;

  constructor(options: AnswerOptions, before: readonly GeminiContent[]) {
    this.#options = options;
    this.#before = before;
  }

  /** The model waits for nothing but what its searches have found. */
  get isUnfinished(): boolean {
    return this.#found.length > 0 && !this.#hasAgentCalls;
  }

  get contents(): GeminiContent[] {
    return [
      { role: "model", parts: this.#said },
      { role: "user", parts: this.#found },
    ];
  }

  async *run(): AsyncGenerator<AnswerPart[], void> {
    let usage: AnswerUsage | undefined;
    try {
      for await (const pieces of this.#ask()) {
        usage = pieces.findLast((piece) => piece.type === "usage")?.usage ?? usage;
        const parts = joined(pieces.flatMap((piece) => this.#read(piece)));
        yield usage ? [{ type: "usage", usage }, ...parts] : parts;
      }
    } finally {
      if (usage) this.#options.onUsage(usage);
    }
    this.#checkEnd();
    yield* this.#carryOut();
  }

  async *#ask(): AsyncGenerator<GeminiPiece[], void> {
    const { client, translation, isReplay, signal } = this.#options;
    const stream = new AbortController();
    const leave = () => stream.abort();
    signal.throwIfAborted();
    signal.addEventListener("abort", leave, { once: true });
    try {
      const content = `models/${translation.model}:streamGenerateContent?alt=sse`;
      const json = unpack(translation, this.#before);
      const answer = await client.ask(isReplay ? "interactions" : content, {
        body: isReplay ? Buffer.from(json).toString() : json,
        signal: stream.signal,
      });
      yield* isReplay ? readInteraction(answer.body!) : readAnswer(answer.body!, leave);
    } finally {
      signal.removeEventListener("abort", leave);
      leave();
    }
  }

  #checkEnd(): void {
    if (faulty.includes(this.reason)) {
      throw new InteractionsError(502, "The model's answer broke off.");
    }
    if (this.reason !== "STOP" && this.reason !== "MAX_TOKENS") {
      throw new RefusedAnswerError("The model refused to complete this request.");
    }
  }

  #read(piece: GeminiPiece): AnswerPart[] {
    if (piece.type === "part") return this.#readPart(piece.part);
    if (piece.type === "grounding") return [this.#ownSearch(piece.grounding)];
    if (piece.type === "end") this.reason = piece.reason;
    return [];
  }

  #readPart(part: GeminiPart): AnswerPart[] {
    const { text = "", thought, thoughtSignature: signature, functionCall } = part;
    if (functionCall) {
      this.isSilent = false;
      if (!this.#isSearch(part) && this.#held.length === 0) return this.#callAgent(part);
      this.#held.push(part);
      return [];
    }
    if (thought)
      return [{ type: "thought", text, ...(signature && { kept: this.#seal({ signature }) }) }];
    this.#remember(part);
    if (!text) return [];
    this.isSilent = false;
    // What signs a text is asked for by nobody, and agents would take what it is kept in for the answer.
    return [{ type: "text", text }];
  }

  /** The model has searched while it answered, which it does only for who asks for nothing else. */
  #ownSearch({ queries, sources }: Grounding): AnswerPart {
    const begun = begunSearch(queries);
    const text = this.#said.map((part) => part.text ?? "").join("");
    return { type: "search", entry: { ...begun, text, sources, status: "completed" } };
  }

  /** Pieces of one text become one again. */
  #remember(part: GeminiPart): void {
    if (!this.#options.translation.canSearch) return;
    const last = this.#said.at(-1);
    if (last?.text === undefined || part.text === undefined) this.#said.push({ ...part });
    else Object.assign(last, part, { text: last.text + part.text });
  }

  #tool({ functionCall }: GeminiPart): AgentTool | undefined {
    const { tools } = this.#options.translation;
    const { name } = functionCall!;
    return Object.hasOwn(tools, name) ? tools[name] : undefined;
  }

  #isSearch(part: GeminiPart): boolean {
    return this.#tool(part)?.isSearch ?? false;
  }

  #seal(kept: Omit<Keepsake, "model">): string {
    return seal({ model: this.#options.translation.model, ...kept });
  }

  #callAgent(part: GeminiPart): AnswerPart[] {
    this.#hasAgentCalls = true;
    const { thoughtSignature: signature, functionCall } = part;
    const { id, name, args = {} } = functionCall!;
    // An agent tells its model by itself that it has no such tool.
    const tool = this.#tool(part) ?? { name };
    return [
      ...(signature
        ? [{ type: "thought", text: "", kept: this.#seal({ signature }) } as const]
        : []),
      { type: "call", id: agentCallId(id), tool, args },
    ];
  }

  async *#carryOut(): AsyncGenerator<AnswerPart[], void> {
    const goesOn = !this.#hasAgentCalls && this.#held.every((part) => this.#isSearch(part));
    for (const [index, part] of this.#held.entries()) {
      const isLast = index === this.#held.length - 1;
      if (this.#isSearch(part)) yield* this.#searchFor(part, goesOn && isLast);
      else yield this.#callAgent(part);
    }
  }

  /** What a search has found stays with the agent, sealed in a thought. */
  async *#searchFor(part: GeminiPart, isRead: boolean): AsyncGenerator<AnswerPart[], void> {
    const { id, name, args = {} } = part.functionCall!;
    const begun = begunSearch(queriesOf(args));
    yield [{ type: "search", entry: begun }];
    const entry = await this.#options.search(begun);
    const output = searchReport(entry);
    this.#said.push(part);
    this.#found.push({ functionResponse: { ...(id && { id }), name, response: { output } } });
    const search = { id, name, args, result: output, isRead };
    yield [
      { type: "search", entry },
      { type: "thought", text: "", kept: this.#seal({ signature: part.thoughtSignature, search }) },
    ];
  }
}

/** Words that come together are told together. */
function joined(parts: readonly AnswerPart[]): AnswerPart[] {
  const result: AnswerPart[] = [];
  for (const part of parts) {
    const last = result.at(-1);
    if (part.type === "text" && last?.type === "text") last.text += part.text;
    else result.push(part);
  }
  return result;
}
