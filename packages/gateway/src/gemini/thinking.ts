import { resolveGeminiModel, type ThinkingLevel } from "@zundra/protocol/models";
import { clampThinkingLevel } from "../model-routing.ts";
import { signsCalls } from "./content.ts";

/** Tokens. */
const budgets: Record<ThinkingLevel, number> = {
  minimal: 512,
  low: 1_024,
  medium: 8_192,
  high: 24_576,
  xhigh: 24_576,
};

/** How the API is told to think, by an effort as agents name them. */
export function thinkingConfig(model: string, effort: string): Record<string, unknown> {
  const levels = resolveGeminiModel(model)?.thinkingLevels ?? (["low", "medium", "high"] as const);
  const level = clampThinkingLevel(effort, levels);
  return {
    includeThoughts: true,
    ...(signsCalls(model) ? { thinkingLevel: level } : { thinkingBudget: budgets[level] }),
  };
}
