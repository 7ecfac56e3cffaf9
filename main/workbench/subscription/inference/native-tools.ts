import { isErrorLikeResult } from "@zundra/gateway/model-routing";
import type { ToolCallResult, ToolPart } from "@zundra/protocol/tool-results";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { sha256 } from "@zundra/system/sha256";

type Fields = Record<string, unknown>;

/** A tool of the agent that thinks here. */
interface NativeTool {
  name: string;
  description: string;
  parameters: unknown;
}

export interface OfferedTool {
  name: string;
  description: string;
  inputSchema: unknown;
}

const mostTools = 128;
const toolName = /^[\w-]{1,64}$/;
const ownIdMark = /^zu_[0-9a-f]{16}_/;

/** The engine reads the list of tools once, but agents load some of theirs only when they need them. */
const deferredTool: OfferedTool = {
  name: "invoke_native_tool",
  description:
    "Invoke a native-agent tool loaded by its tool discovery result after this connection started. Use the exact current tool name and argument schema returned by the owning agent; never invent an unavailable capability.",
  inputSchema: {
    type: "object",
    properties: { name: { type: "string" }, arguments: { type: "object" } },
    required: ["name", "arguments"],
    additionalProperties: false,
  },
};
const newTools =
  "The owning native agent has loaded these current tools. For newly loaded tools use the declared zundra_inference invoke_native_tool with their exact name and arguments. Do not echo schemas as a final answer.";

const contractChanged = "subscription_tool_contract_changed";

interface PendingCall {
  settle: (result: ToolCallResult) => void;
  fail: (reason: Error) => void;
}

/** The tools of the agent that thinks here: it carries out every call by itself, and tells what came of it. */
export class NativeTools {
  #tools: NativeTool[] = [];
  #permitted = new Set<string>();
  #contract: string | undefined;
  readonly #pending = new Map<string, PendingCall>();

  get names(): string[] {
    return this.#tools.map(({ name }) => name);
  }

  get all(): readonly NativeTool[] {
    return this.#tools;
  }

  /** As the engine is offered them. */
  get offered(): OfferedTool[] {
    return [...this.#current, deferredTool];
  }

  get #current(): OfferedTool[] {
    return this.#tools.map(({ name, description, parameters }) => ({
      name,
      description: description || name,
      inputSchema: parameters ?? { type: "object", properties: {} },
    }));
  }

  setTools(tools: readonly Fields[]): void {
    const names = tools.map(({ name }) => textOf(name));
    const areGood =
      names.length <= mostTools &&
      names.every((name) => toolName.test(name) && name !== deferredTool.name) &&
      new Set(names).size === names.length;
    if (!areGood) throw new Error("subscription_tool_contract_unavailable");
    this.#tools = tools.map(({ name, description, parameters }) => ({
      name: textOf(name),
      description: textOf(description),
      parameters,
    }));
  }

  /** Takes from a request of the agent which tools there are, which may be used, and what calls have brought. */
  hear(request: Fields): void {
    const functions = functionsOf(request);
    const contract = sha256(JSON.stringify(functions));
    const hasChanged = this.#contract !== undefined && this.#contract !== contract;
    const results = resultsIn(request).filter(({ id }) => this.#pending.has(id));
    // A new list means something only as what a call has brought.
    if (hasChanged && results.length === 0) throw new Error(contractChanged);
    if (this.#contract !== contract) this.setTools(functions);
    this.#contract = contract;
    this.#permitted = permittedTools(request, functions);
    const news: ToolPart[] = hasChanged ? [{ type: "text", text: this.#catalogue() }] : [];
    for (const { id, step } of results) {
      const pending = this.#pending.get(id);
      this.#pending.delete(id);
      const result = callResult(step);
      pending?.settle({ ...result, content: [...result.content, ...news] });
    }
  }

  /** What a call of the engine means, if it may be made now. */
  resolve(given: unknown, givenArguments: unknown): { name: string; args: Fields } {
    const inner = given === deferredTool.name && isRecord(givenArguments) ? givenArguments : {};
    const name = textOf(given === deferredTool.name ? inner.name : given);
    const args = (given === deferredTool.name ? inner.arguments : givenArguments) ?? {};
    if (!this.names.includes(name) || !this.#permitted.has(name) || !isRecord(args)) {
      throw new Error(contractChanged);
    }
    return { name, args };
  }

  /** Settles with what the agent tells of the call. */
  resultOf(id: string): Promise<ToolCallResult> {
    return new Promise((settle, fail) => this.#pending.set(id, { settle, fail }));
  }

  close(): void {
    const reason = new Error("subscription_inference_closed");
    for (const { fail } of this.#pending.values()) fail(reason);
    this.#pending.clear();
  }

  #catalogue(): string {
    return JSON.stringify({ nativeToolCatalog: { instruction: newTools, tools: this.#current } });
  }
}

const functionsOf = ({ tools }: Fields): Fields[] =>
  recordsIn(tools)
    .filter(({ type }) => type === "function")
    .map(({ name, description, parameters }) => ({ name, description, parameters }));

const choiceOf = ({ generation_config: config }: Fields) =>
  isRecord(config) ? config.tool_choice : undefined;

const policyOf = (choice: unknown) =>
  isRecord(choice) && isRecord(choice.allowed_tools) ? choice.allowed_tools : undefined;

/** "none", "any" or whatever else says how much the agent leaves to the model. */
export function toolMode(request: Fields): unknown {
  const choice = choiceOf(request);
  const policy = policyOf(choice);
  return policy ? policy.mode : choice;
}

function permittedTools(request: Fields, functions: readonly Fields[]): Set<string> {
  if (toolMode(request) === "none") return new Set();
  const allowed = policyOf(choiceOf(request))?.tools;
  const names = functions.map(({ name }) => textOf(name));
  return new Set(Array.isArray(allowed) ? names.filter((name) => allowed.includes(name)) : names);
}

const resultsIn = ({ input }: Fields): { id: string; step: Fields }[] =>
  recordsIn(input)
    .filter(({ type }) => type === "function_result")
    .map((step) => ({ id: textOf(step.call_id ?? step.id).replace(ownIdMark, ""), step }));

const textPart = (text: string): ToolPart => ({ type: "text", text });

function callResult(step: Fields): ToolCallResult {
  const value = step.result ?? step.response ?? step.content ?? "";
  if (isRecord(value) && Array.isArray(value.content)) return value as unknown as ToolCallResult;
  const isError = step.is_error === true || isErrorLikeResult(value);
  const content = Array.isArray(value)
    ? recordsIn(value).flatMap((part): ToolPart[] => {
        if (part.type === "text") return [textPart(textOf(part.text))];
        const mimeType = textOf(part.mime_type) || textOf(part.mimeType);
        return part.type === "image" ? [{ type: "image", mimeType, data: textOf(part.data) }] : [];
      })
    : [textPart(typeof value === "string" ? value : JSON.stringify(value))];
  return { content, ...(isError && { isError }) };
}
