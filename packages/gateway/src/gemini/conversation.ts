import { agentCallId, geminiCallId } from "./call-ids.ts";
import { type GeminiContent, type GeminiPart, signsCalls } from "./content.ts";
import type { Keepsake } from "./signatures.ts";

export interface PastCall {
  id: string;
  name: string;
  args: Record<string, unknown>;
}

export interface CallResult {
  text: string;
  isError?: boolean;
  pictures?: GeminiPart[];
}

/** For a call that another model made: the API then asks for no signature. */
const unsigned = "skip_thought_signature_validator";
const noResult: CallResult = { text: "The call was not carried out.", isError: true };

/**
 * Writes down a conversation as the Gemini API takes it: speakers take turns, the calls of a step are
 * all answered in the message after it, and the first of them carries the model's signature.
 */
export class Conversation {
  readonly contents: GeminiContent[] = [];
  readonly #model: string;
  readonly #signs: boolean;
  /** What came back, by the id of the call. */
  readonly #results: Map<string, CallResult>;
  /** The calls of the step that is being written. */
  #calls: PastCall[] = [];
  #signature: string | undefined;

  constructor(model: string, results: Map<string, CallResult>) {
    this.#model = model;
    this.#signs = signsCalls(model);
    this.#results = results;
  }

  userSays(...parts: GeminiPart[]): void {
    this.endStep();
    if (parts.length > 0) this.#say("user", ...parts);
  }

  modelSays(text: string): void {
    if (text) this.#say("model", { text });
  }

  /** Of a thought only that counts which was kept in it. */
  modelThinks(keepsake: Keepsake | undefined): void {
    const { model, signature, search } = keepsake ?? {};
    if (signature && model === this.#model) this.#signature = signature;
    if (!search) return;
    const id = agentCallId(search.id);
    this.#results.set(id, { text: search.result });
    this.modelCalls({ id, name: search.name, args: search.args });
    if (search.isRead) this.endStep();
  }

  modelCalls(call: PastCall): void {
    const { id, name, args } = call;
    const ownId = this.#signs ? geminiCallId(id) : undefined;
    const isFirst = this.#calls.length === 0;
    const signature = this.#signature ?? (isFirst && this.#signs ? unsigned : undefined);
    this.#signature = undefined;
    this.#say("model", {
      functionCall: { ...(ownId && { id: ownId }), name, args },
      ...(signature && { thoughtSignature: signature }),
    });
    this.#calls.push(call);
  }

  /** The model has said its part: its calls get their answers now. */
  endStep(): void {
    this.#signature = undefined;
    const answers = this.#calls.splice(0).map((call) => this.#answer(call));
    if (answers.length > 0) this.#say("user", ...answers.map(([answer]) => answer!));
    const pictures = answers.flatMap(([, ...rest]) => rest);
    if (pictures.length > 0) this.#say("user", ...pictures);
  }

  /** The answer, and behind it the pictures that older models don't look for inside. */
  #answer({ id, name }: PastCall): GeminiPart[] {
    const { text, isError, pictures = [] } = this.#results.get(id) ?? noResult;
    const ownId = this.#signs ? geminiCallId(id) : undefined;
    const functionResponse = {
      ...(ownId && { id: ownId }),
      name,
      response: isError ? { error: text } : { output: text },
      ...(this.#signs && pictures.length > 0 && { parts: pictures }),
    };
    return [{ functionResponse }, ...(this.#signs ? [] : pictures)];
  }

  #say(role: GeminiContent["role"], ...parts: GeminiPart[]): void {
    const last = this.contents.at(-1);
    if (last?.role === role) last.parts.push(...parts);
    else this.contents.push({ role, parts });
  }
}
