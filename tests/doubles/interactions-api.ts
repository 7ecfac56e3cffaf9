import type { ServerResponse } from "node:http";
import { resolveGeminiModel } from "@zundra/protocol/models";
import { isRecord } from "@zundra/protocol/values";
import { refuse, streamEvents } from "./gemini-answers.ts";
import { isKnownModel } from "./gemini-refusals.ts";
import { answerJson } from "./loopback-service.ts";
import { type ModelStep, type ModelScript, pieces, usageOf } from "./model-script.ts";

type JsonObject = Record<string, unknown>;

const fields = [
  "model",
  "input",
  "store",
  "stream",
  "system_instruction",
  "tools",
  "response_format",
  "response_modalities",
  "generation_config",
  "previous_interaction_id",
];
const toolTypes = ["function", "google_search", "url_context", "google_maps", "code_execution"];

/** The endpoint of the Gemini API that speaks in steps. */
export function answerInteraction(
  request: JsonObject,
  response: ServerResponse,
  script: ModelScript,
): void {
  const { model, input, stream } = request;
  if (typeof model !== "string" || !isKnownModel(model)) {
    return refuse(response, 404, `Model ${String(model)} is not found.`);
  }
  const refusal = refusalOf(request, model);
  if (refusal) return refuse(response, 400, refusal);

  const entries =
    typeof input === "string" ? [{ type: "text", text: input }] : (input as JsonObject[]);
  const prompt = entries.findLastIndex(({ type }) => type === "text" || type === "user_input");
  const answers = entries.slice(prompt + 1).filter(({ type }) => type === "function_result");
  const step = script.step(JSON.stringify(entries[prompt] ?? ""), answers.length > 0 ? 1 : 0);
  if (step.failure) {
    return refuse(response, step.failure.status, step.failure.message, step.failure.details);
  }
  const interaction = interactionOf(step, model, request);
  if (stream) return streamEvents(response, eventsOf(interaction), step);
  return answerJson(response, interaction);
}

function refusalOf({ input, ...request }: JsonObject, model: string): string | undefined {
  const unknown = Object.keys(request).find((name) => !fields.includes(name));
  if (unknown) return `Unknown parameter: '${unknown}'.`;
  if (!input || (Array.isArray(input) && input.length === 0))
    return "Missing required parameter: 'input'.";
  const tools = (request.tools ?? []) as JsonObject[];
  const tool = tools.find(({ type }) => !toolTypes.includes(String(type)));
  if (tool) return `Unknown tool type: '${String(tool.type)}'.`;
  const config = isRecord(request.generation_config) ? request.generation_config : {};
  const levels: readonly unknown[] = resolveGeminiModel(model)?.thinkingLevels ?? [
    "minimal",
    "low",
    "medium",
    "high",
  ];
  const { thinking_level: level } = config as { thinking_level?: string };
  if (level !== undefined && !levels.includes(level))
    return `Thinking level ${level} is not supported.`;
  return undefined;
}

interface StepRecord {
  type: string;
  [more: string]: unknown;
}

function interactionOf(step: ModelStep, model: string, request: JsonObject) {
  const { thought, text, calls = [], sources } = step;
  const results = sources?.map(({ url, title }) => ({ url, title }));
  const steps: StepRecord[] = [
    ...(thought ? [{ type: "thought", summary: [{ type: "text", text: thought }] }] : []),
    ...(results
      ? [
          { type: "google_search_call", arguments: { queries: ["what was asked"] } },
          { type: "google_search_result", result: results },
        ]
      : []),
    ...(text ? [{ type: "model_output", content: [{ type: "text", text }] }] : []),
    ...calls.map(({ name, args = {} }, index) => ({
      type: "function_call",
      id: `call-${index}`,
      name,
      arguments: args,
    })),
  ];
  const { input, cached, output, thinking } = usageOf(step, request);
  return {
    id: "interaction",
    model,
    status: step.stopReason ?? (calls.length > 0 ? "requires_action" : "completed"),
    ...(text && { output_text: text }),
    steps,
    usage: {
      total_input_tokens: input,
      total_cached_tokens: cached,
      total_output_tokens: output,
      total_thought_tokens: thinking,
      total_tokens: input + output + thinking,
    },
  };
}

function eventsOf({ steps, ...interaction }: ReturnType<typeof interactionOf>): object[] {
  return [
    {
      event_type: "interaction.start",
      interaction: { ...interaction, usage: undefined, status: "in_progress" },
    },
    ...steps.flatMap((step, index) => [
      { event_type: "step.start", index, step: { type: step.type } },
      ...deltasOf(step).map((delta) => ({ event_type: "step.delta", index, delta })),
      { event_type: "step.stop", index, step },
    ]),
    { event_type: "interaction.completed", interaction: { ...interaction, steps } },
  ];
}

function deltasOf({ type, summary, content }: StepRecord): object[] {
  const [part] = (summary ?? content ?? []) as { text: string }[];
  return pieces(part?.text).map((text) =>
    type === "thought"
      ? { type: "thought_summary", content: { type: "text", text } }
      : { type: "text", text },
  );
}
