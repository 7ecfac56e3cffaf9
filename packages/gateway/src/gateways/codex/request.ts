import { isRecord } from "@zundra/protocol/values";
import { answerFormat } from "../../gemini/answer-format.ts";
import type { GeminiPart } from "../../gemini/content.ts";
import { type CallResult, Conversation } from "../../gemini/conversation.ts";
import { picturePart } from "../../gemini/pictures.ts";
import { unseal } from "../../gemini/signatures.ts";
import { effortOfStep, modelFor } from "../../gemini/step.ts";
import { thinkingConfig } from "../../gemini/thinking.ts";
import { functionName } from "../../gemini/tool-names.ts";
import type { Translation, TranslationSettings } from "../translation.ts";
import { toolsOf } from "./tools.ts";

type Item = Record<string, unknown>;

/** Codex's requests, as the Gemini API takes them. */
export function translateCodexRequest(request: Item, settings: TranslationSettings): Translation {
  const model = modelFor(String(request.model), settings.automaticModel);
  const items = itemsOf(request.input);
  const { instructions, history } = withInstructionsApart(items);
  const { contents } = conversationOf(history, model);
  const { tools, declarations } = toolsOf(request.tools, settings.canSearch);
  const system = [{ text: request.instructions }, ...instructions.flatMap(partsOf)].flatMap(
    ({ text }) => (typeof text === "string" && text ? { text } : []),
  );
  const effort = settings.hasAutomaticEffort
    ? effortOfStep(contents, promptOf(history))
    : requestedEffort(request);
  return {
    model,
    tools,
    canSearch: Object.values(tools).some((tool) => tool.isSearch),
    isStreamed: request.stream !== false,
    body: {
      ...(system.length > 0 && { systemInstruction: { parts: system } }),
      ...(declarations.length > 0 && {
        tools: [{ functionDeclarations: declarations }],
        ...toolChoice(request.tool_choice),
      }),
      generationConfig: {
        ...answerFormat(request.text),
        thinkingConfig: thinkingConfig(model, effort),
      },
      contents,
    },
  };
}

function itemsOf(input: unknown): Item[] {
  if (typeof input === "string") return [{ type: "message", role: "user", content: input }];
  return Array.isArray(input) ? input.filter(isRecord) : [];
}

/** What stands before the conversation are the agent's instructions; later ones keep their place. */
function withInstructionsApart(items: Item[]): { instructions: Item[]; history: Item[] } {
  const start = items.findIndex(({ role }) => role !== "developer" && role !== "system");
  if (start === -1) return { instructions: [], history: items };
  return { instructions: items.slice(0, start), history: items.slice(start) };
}

function conversationOf(items: readonly Item[], model: string): Conversation {
  const conversation = new Conversation(model, resultsIn(items));
  for (const item of items) {
    if (isOutput(item)) conversation.endStep();
    else if (item.type === "reasoning") conversation.modelThinks(unseal(item.encrypted_content));
    else if (item.role === "assistant") conversation.modelSays(textOf(partsOf(item)));
    else if (item.role) conversation.userSays(...partsOf(item));
    else writeCall(conversation, item);
  }
  conversation.endStep();
  return conversation;
}

const isOutput = ({ type }: Item) => String(type).endsWith("_call_output");
const textOf = (parts: readonly GeminiPart[]) => parts.flatMap(({ text }) => text ?? []).join("\n");

function resultsIn(items: readonly Item[]): Map<string, CallResult> {
  return new Map(
    items.filter(isOutput).map((item) => {
      const parts = partsOf({ content: item.output });
      const pictures = parts.filter(({ inlineData }) => inlineData);
      return [String(item.call_id), { text: textOf(parts), pictures }];
    }),
  );
}

/** Searches of the gateway's own are told by the thought beside them. */
function writeCall(conversation: Conversation, item: Item): void {
  const { type, call_id, name, namespace, input } = item;
  if (type !== "function_call" && type !== "custom_tool_call") return;
  conversation.modelCalls({
    id: String(call_id),
    name: functionName(String(name), typeof namespace === "string" ? namespace : undefined),
    args: type === "function_call" ? argumentsOf(item.arguments) : { input },
  });
}

function argumentsOf(text: unknown): Item {
  try {
    const value: unknown = JSON.parse(String(text));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

function partsOf({ content }: Item): GeminiPart[] {
  if (typeof content === "string") return content ? [{ text: content }] : [];
  const parts = Array.isArray(content) ? content.filter(isRecord) : [];
  return parts.flatMap(({ text, image_url: address }) => {
    if (typeof text === "string") return text ? { text } : [];
    return typeof address === "string" ? linkedPicture(address) : [];
  });
}

function linkedPicture(address: string): GeminiPart {
  const comma = address.indexOf(",");
  const type = /^data:([^;,]+);base64$/.exec(address.slice(0, comma))?.[1];
  return type ? picturePart(type, address.slice(comma + 1)) : { text: address };
}

/** What the user has asked last, without what the agent has put before it. */
function promptOf(items: readonly Item[]): string {
  const prompt = items.findLast(({ role }) => role === "user");
  return prompt ? textOf(partsOf(prompt)) : "";
}

function requestedEffort({ reasoning }: Item): string {
  return isRecord(reasoning) && typeof reasoning.effort === "string" ? reasoning.effort : "medium";
}

const callingModes: Record<string, string> = { auto: "AUTO", required: "ANY", none: "NONE" };

function toolChoice(choice: unknown) {
  const name = isRecord(choice) && typeof choice.name === "string" ? choice.name : undefined;
  const functionCallingConfig = name
    ? { mode: "ANY", allowedFunctionNames: [functionName(name)] }
    : { mode: callingModes[String(choice)] ?? "AUTO" };
  return { toolConfig: { functionCallingConfig } };
}
