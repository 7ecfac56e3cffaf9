import { isRecord } from "@zundra/protocol/values";
import { answerFormat } from "../../gemini/answer-format.ts";
import { Conversation, type CallResult } from "../../gemini/conversation.ts";
import { unseal } from "../../gemini/signatures.ts";
import { effortOfStep, modelFor } from "../../gemini/step.ts";
import { thinkingConfig } from "../../gemini/thinking.ts";
import { functionName } from "../../gemini/tool-names.ts";
import type { AgentTool, Translation, TranslationSettings } from "../translation.ts";
import { type Block, blocksOf, partsOf } from "./content-blocks.ts";

/** Claude Code's requests, as the Gemini API takes them. */
export function translateClaudeRequest(request: Block, settings: TranslationSettings): Translation {
  const model = modelFor(String(request.model), settings.automaticModel);
  const messages = Array.isArray(request.messages) ? request.messages.filter(isRecord) : [];
  const { contents } = conversationOf(messages, model);
  const { tools, declarations, isSearch } = toolsOf(request.tools);
  const system = blocksOf(request.system).flatMap(({ text }) =>
    typeof text === "string" ? { text } : [],
  );
  const canSearch = isSearch && settings.canSearch;
  const effort = settings.hasAutomaticEffort
    ? effortOfStep(contents, promptOf(messages))
    : requestedEffort(request);
  return {
    model,
    tools,
    canSearch,
    isStreamed: request.stream === true,
    refusal: isSearch && !canSearch ? "Web search is switched off in Zundra." : undefined,
    body: {
      ...(system.length > 0 && { systemInstruction: { parts: system } }),
      ...(declarations.length > 0 && { tools: [{ functionDeclarations: declarations }] }),
      ...(canSearch && { tools: [{ googleSearch: {} }] }),
      ...(declarations.length > 0 && toolChoice(request.tool_choice)),
      generationConfig: {
        ...samplingOf(request),
        ...answerFormat(request.output_config),
        thinkingConfig: thinkingConfig(model, effort),
      },
      contents,
    },
  };
}

function conversationOf(messages: readonly Block[], model: string): Conversation {
  const conversation = new Conversation(model, resultsIn(messages));
  for (const { role, content } of messages) {
    const blocks = blocksOf(content);
    if (role === "assistant") writeAnswer(conversation, blocks);
    // Reminders of the agent's own come as messages of the system.
    else conversation.userSays(...partsOf(blocks.filter(({ type }) => type !== "tool_result")));
  }
  conversation.endStep();
  return conversation;
}

function resultsIn(messages: readonly Block[]): Map<string, CallResult> {
  const blocks = messages.flatMap(({ content }) => blocksOf(content));
  const results = blocks.filter(({ type }) => type === "tool_result");
  return new Map(
    results.map((block) => {
      const parts = partsOf(blocksOf(block.content));
      return [
        String(block.tool_use_id),
        {
          text: parts.flatMap(({ text }) => text ?? []).join("\n"),
          isError: block.is_error === true,
          pictures: parts.filter(({ inlineData }) => inlineData),
        },
      ];
    }),
  );
}

function writeAnswer(conversation: Conversation, blocks: readonly Block[]): void {
  for (const { type, text, signature, id, name, input } of blocks) {
    if (type === "text") conversation.modelSays(String(text));
    if (type === "thinking") conversation.modelThinks(unseal(signature));
    if (type === "tool_use") {
      const args = isRecord(input) ? input : {};
      conversation.modelCalls({ id: String(id), name: functionName(String(name)), args });
    }
  }
}

/** What the user has asked last, without what the agent has put around it. */
function promptOf(messages: readonly Block[]): string {
  const texts = messages.flatMap(({ role, content }) => {
    const blocks = role === "user" ? blocksOf(content) : [];
    return blocks.flatMap(({ text }) => (typeof text === "string" ? text : []));
  });
  return texts.findLast((text) => !text.trimStart().startsWith("<system-reminder>")) ?? "";
}

interface Declaration {
  name: string;
  description: string;
  parametersJsonSchema: unknown;
}

function toolsOf(listed: unknown) {
  const tools: Record<string, AgentTool> = {};
  const declarations: Declaration[] = [];
  let isSearch = false;
  for (const { type, name, description, input_schema: schema } of blocksOf(listed)) {
    if (String(type).startsWith("web_search")) isSearch = true;
    if (typeof name !== "string" || !isRecord(schema)) continue;
    const known = functionName(name);
    tools[known] = { name };
    declarations.push({
      name: known,
      description: typeof description === "string" ? description : name,
      parametersJsonSchema: schema,
    });
  }
  return { tools, declarations, isSearch };
}

const callingModes: Record<string, string> = {
  auto: "AUTO",
  any: "ANY",
  tool: "ANY",
  none: "NONE",
};

function toolChoice(choice: unknown) {
  if (!isRecord(choice)) return undefined;
  const { type, name } = choice;
  return {
    toolConfig: {
      functionCallingConfig: {
        mode: callingModes[String(type)] ?? "AUTO",
        ...(type === "tool" && { allowedFunctionNames: [functionName(String(name))] }),
      },
    },
  };
}

function samplingOf(request: Block) {
  const { max_tokens: maxOutputTokens, temperature, top_p: topP, stop_sequences: stops } = request;
  const set = { maxOutputTokens, temperature, topP, stopSequences: stops };
  return Object.fromEntries(Object.entries(set).filter(([, value]) => value !== undefined));
}

function requestedEffort({ output_config: config, thinking }: Block): string {
  if (isRecord(thinking) && thinking.type === "disabled") return "none";
  if (isRecord(config) && typeof config.effort === "string") return config.effort;
  const budget = isRecord(thinking) ? Number(thinking.budget_tokens) : 0;
  if (budget > 16_384) return "high";
  return budget > 0 && budget <= 2_048 ? "low" : "medium";
}
