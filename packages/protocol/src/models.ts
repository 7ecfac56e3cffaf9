export type ThinkingLevel = "minimal" | "low" | "medium" | "high" | "xhigh";

/** A Gemini model that the zundra agent offers. */
export interface ChatModel {
  readonly id: string;
  /** What the Gemini API is asked for. */
  readonly geminiModel: string;
  readonly displayName: string;
  readonly description: string;
  /** Tokens. */
  readonly contextWindow: number;
  readonly maxOutput: number;
  /** In rising order. */
  readonly thinkingLevels: readonly ThinkingLevel[];
  readonly defaultThinking: ThinkingLevel;
  /** Runs only over the agent's own SDK transport. */
  readonly requiresZundraSdk: boolean;
}

export const defaultModelId = "gemini-4-hydrogen";
/** What outside agent apps fall back to. */
export const fastModelId = "gemini-3.8-flash";
/** Offered to outside agent apps through the local gateways. */
export const gatewayModelIds: readonly string[] = [fastModelId, "gemini-4-argon"];
/** What such a model is called after `codex --profile`, which takes no dots. */
export const codexProfileOf = (modelId: string): string => modelId.replaceAll(".", "-");
/** Offered to whoever has chosen nothing else. */
export const visibleChatModelIds: readonly string[] = [
  defaultModelId,
  "gemini-4-neon",
  "gemini-4-carbon",
];

/** Does small work beside a chat's own model. Not offered for chats, so not in the table below. */
export const GEMINI_AUXILIARY_MODEL = "gemini-3.1-flash-lite-preview";

/** The day on which the table below was last gone through. */
export const MODEL_DOCS_CHECKED_AT = "2026-12-31";

const toHigh: readonly ThinkingLevel[] = ["low", "medium", "high"];
const fromMinimal: readonly ThinkingLevel[] = ["minimal", ...toHigh];
const toXhigh: readonly ThinkingLevel[] = [...toHigh, "xhigh"];

function model(
  id: string,
  displayName: string,
  description: string,
  thinkingLevels = toHigh,
  rest: Partial<ChatModel> = {},
): ChatModel {
  return Object.freeze({
    id,
    geminiModel: id,
    displayName,
    description,
    contextWindow: 1_048_576,
    maxOutput: 65_536,
    thinkingLevels,
    defaultThinking: "medium",
    requiresZundraSdk: false,
    ...rest,
  });
}

export const modelCatalog: readonly ChatModel[] = [
  model(
    "gemini-4-hydrogen",
    "Gemini 4 Hydrogen",
    "Fast agentic coding and reasoning with extra-high thinking",
    toXhigh,
    { defaultThinking: "high", requiresZundraSdk: true },
  ),
  model(
    "gemini-4-neon",
    "Gemini 4 Neon",
    "Balanced frontier model for agentic coding, reasoning, and multimodal work",
    toXhigh,
    { defaultThinking: "high", requiresZundraSdk: true },
  ),
  model(
    "gemini-4-carbon",
    "Gemini 4 Carbon",
    "Deep reasoning for complex engineering and analysis",
    toHigh,
    { requiresZundraSdk: true },
  ),
  model(
    "gemini-4-argon",
    "Gemini 4 Argon",
    "Efficient frontier model for reasoning, coding, and architecture",
  ),
  model(
    "gemini-3.8-flash",
    "Gemini 3.8 Flash",
    "Fast all-around model for everyday work, coding, and search",
  ),
  model("gemini-3.7-flash", "Gemini 3.7 Flash", "High-speed reasoning and coding"),
  model("gemini-3.6-flash", "Gemini 3.6 Flash", "Balanced speed and reasoning for general tasks"),
  model(
    "gemini-3.5-flash-lite",
    "Gemini 3.5 Flash-Lite",
    "Lightweight model for quick replies and simple tasks",
    fromMinimal,
  ),
  model("gemini-3.5-flash", "Gemini 3.5 Flash", "General-purpose model for coding and analysis"),
  model(
    "gemini-3.1-flash-lite",
    "Gemini 3.1 Flash-Lite",
    "Fast, lightweight model for everyday tasks",
    fromMinimal,
  ),
  model(
    "gemini-3.1-pro-preview",
    "Gemini 3.1 Pro Preview",
    "Deep reasoning for complex coding and analysis",
  ),
  model(
    "gemini-3-flash-preview",
    "Gemini 3 Flash Preview",
    "Fast reasoning for everyday tasks",
    fromMinimal,
  ),
  model("gemini-2.5-pro", "Gemini 2.5 Pro", "Previous-generation Pro model for complex reasoning"),
  model(
    "gemini-2.5-flash",
    "Gemini 2.5 Flash",
    "Previous-generation Flash model for general tasks",
    fromMinimal,
  ),
  model(
    "gemini-2.5-flash-lite",
    "Gemini 2.5 Flash-Lite",
    "Previous-generation lightweight model",
    fromMinimal,
  ),
];

const aliases: Readonly<Record<string, string>> = {
  "gemini-3.1-pro": "gemini-3.1-pro-preview",
  "gemini-4": "gemini-4-argon",
  "gemini-4-pro": "gemini-4-argon",
  "gemini-4.0": "gemini-4-argon",
};

/** Stands for whichever model suits a request, and is asked for as the default one. */
const automaticModel: ChatModel = Object.freeze({
  ...modelCatalog.find(({ id }) => id === defaultModelId)!,
  id: "auto",
  displayName: "Auto",
});

/** Whether the model is chosen for each request: "auto", and what it was called before. */
export function isAutomaticModel(id: string): boolean {
  return /^\s*(?:auto\s*$|gemini-pro-orchestrator)/i.test(id);
}

/** The model that an id, an alias or an API name ("models/…") stands for; nothing for an unknown one. */
export function resolveGeminiModel(ref: string): ChatModel | undefined {
  const id = ref
    .trim()
    .toLowerCase()
    .replace(/^models\//, "");
  if (isAutomaticModel(id)) return automaticModel;
  const known = Object.hasOwn(aliases, id) ? aliases[id] : id;
  return modelCatalog.find((model) => model.id === known);
}

/** Whether a chat with this model is answered by Gemini: "auto" counts, no model doesn't. */
export function isGeminiModelRef(value: unknown): value is string {
  return typeof value === "string" && /^(?:auto|gemini-)/i.test(value.trimStart());
}

/** Those of `models` that are offered to whoever has chosen nothing else. */
export function getVisibleGeminiChatModels<Model extends { id: string }>(
  models: readonly Model[],
): Model[] {
  return models.filter((model) => visibleChatModelIds.includes(model.id));
}
