import type { AgentModel } from "@zundra/protocol/records/agents";

const efforts = ["low", "medium", "high", "xhigh", "max"];

const models: [id: string, name: string, words: string, effort: string, efforts?: string[]][] = [
  ["claude-sonnet-5-5", "Claude Sonnet 5.5", "Balanced coding, tool use, and reasoning", "medium"],
  ["claude-opus-5-5", "Claude Opus 5.5", "Deepest reasoning and architecture analysis", "high"],
  ["claude-fable-5-1", "Claude Fable 5.1", "Frontier agentic coding and synthesis", "high"],
  [
    "claude-haiku-5-5",
    "Claude Haiku 5.5",
    "Fast responses and lightweight tasks",
    "low",
    efforts.slice(0, 3),
  ],
  ["claude-sonnet-4-6", "Claude Sonnet 4.6", "Previous generation Claude Sonnet", "medium"],
];

/** Models that are known before the account's own list was read; the first is the one to begin with. */
export const NATIVE_CLAUDE_MODELS: readonly AgentModel[] = models.map(
  ([id, displayName, words, defaultReasoningEffort, levels = efforts], index) => ({
    id,
    displayName,
    description: `${words} with your Claude account`,
    ...(index === 0 && { isDefault: true }),
    defaultReasoningEffort,
    contextWindow: 200_000,
    supportedReasoningEfforts: levels.map((reasoningEffort) => ({ reasoningEffort })),
  }),
);

const isEffort = (level: unknown) => efforts.some((known) => known === level);

/** The account's own models, as the tool tells them. Nothing where it tells none. */
export function readModels(answer: unknown): AgentModel[] | undefined {
  const { models } = (answer ?? {}) as { models?: unknown };
  if (!Array.isArray(models)) return undefined;
  return models.flatMap((entry: Record<string, unknown> | null) => {
    const {
      value: id,
      displayName,
      description,
      supportsEffort,
      supportedEffortLevels,
    } = entry ?? {};
    if (typeof id !== "string" || id.trim() === "") return [];
    const levels =
      supportsEffort === false || !Array.isArray(supportedEffortLevels)
        ? []
        : supportedEffortLevels.filter(isEffort);
    return {
      id,
      displayName: typeof displayName === "string" ? displayName : id,
      description: typeof description === "string" ? description : "",
      supportedReasoningEfforts: levels.map((reasoningEffort: string) => ({ reasoningEffort })),
    };
  });
}
