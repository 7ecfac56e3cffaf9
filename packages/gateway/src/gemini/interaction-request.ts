import type { GeminiRequestBody } from "../gateways/translation.ts";
import type { GeminiContent, GeminiPart } from "./content.ts";

type JsonObject = Record<string, unknown>;

/** The same request for the endpoint that speaks in steps. */
export function interactionRequest(model: string, body: GeminiRequestBody): JsonObject {
  const { systemInstruction, tools = [], toolConfig, generationConfig, contents } = body;
  const { maxOutputTokens, thinkingConfig, responseJsonSchema: schema } = generationConfig;
  const { thinkingLevel } = (thinkingConfig ?? {}) as JsonObject;
  const declared = tools.flatMap((tool) => (tool.functionDeclarations ?? []) as JsonObject[]);
  const functions = declared.map(({ name, description, parametersJsonSchema: parameters }) => {
    return { type: "function", name, description, parameters };
  });
  return {
    model,
    stream: true,
    store: false,
    input: stepsOf(contents),
    ...(systemInstruction && {
      system_instruction: systemInstruction.parts.map(({ text }) => text).join("\n\n"),
    }),
    ...(functions.length > 0 && { tools: functions }),
    ...(schema !== undefined && {
      response_format: { type: "text", mime_type: "application/json", schema },
    }),
    generation_config: {
      ...(maxOutputTokens !== undefined && { max_output_tokens: maxOutputTokens }),
      thinking_level: thinkingLevel,
      thinking_summaries: "auto",
      ...toolChoice(toolConfig),
    },
  };
}

function toolChoice(config: JsonObject | undefined) {
  if (!config) return undefined;
  const { mode, allowedFunctionNames: tools } = config.functionCallingConfig as JsonObject;
  const choice = String(mode).toLowerCase();
  return { tool_choice: tools ? { allowed_tools: { mode: choice, tools } } : choice };
}

/** Calls that came without an id get one, and so do their results, which follow in the same order. */
function stepsOf(contents: readonly GeminiContent[]): JsonObject[] {
  const open: string[] = [];
  let calls = 0;
  return contents.flatMap(({ role, parts }) =>
    parts.map((part) => {
      const { functionCall, functionResponse } = part;
      if (functionCall) {
        const { id = `call-${(calls += 1)}`, name, args } = functionCall;
        open.push(id);
        return { type: "function_call", id, name, arguments: args };
      }
      if (functionResponse) return resultStep(functionResponse, open.shift());
      const type = role === "model" ? "model_output" : "user_input";
      return { type, content: [contentOf(part)] };
    }),
  );
}

function resultStep(
  answer: NonNullable<GeminiPart["functionResponse"]>,
  call_id: string | undefined,
) {
  const { name, response, parts = [] } = answer;
  const text = String(response.output ?? response.error);
  const result = parts.length > 0 ? [{ type: "text", text }, ...parts.map(contentOf)] : text;
  return { type: "function_result", call_id, name, result, is_error: "error" in response };
}

function contentOf({ text = "", inlineData }: GeminiPart): JsonObject {
  if (!inlineData) return { type: "text", text };
  const { mimeType: mime_type, data } = inlineData;
  return { type: mime_type.startsWith("image/") ? "image" : "document", mime_type, data };
}
