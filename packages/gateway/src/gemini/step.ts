import {
  fastModelId,
  isAutomaticModel,
  isGeminiModelRef,
  resolveGeminiModel,
} from "@zundra/protocol/models";
import { resolveNativeAutoEffort } from "../model-routing.ts";
import type { GeminiContent } from "./content.ts";

/** The model that answers; outside agents may name one of their own makers. */
export function modelFor(requested: string, automaticModel: string): string {
  if (isAutomaticModel(requested)) return automaticModel;
  const known = resolveGeminiModel(requested)?.geminiModel;
  return known ?? (isGeminiModelRef(requested) ? requested : fastModelId);
}

const isPrompt = ({ role, parts }: GeminiContent) =>
  role === "user" && !parts.some((part) => part.functionResponse);

/** How hard the model should think in the step that answers `contents`. */
export function effortOfStep(contents: readonly GeminiContent[], promptText: string): string {
  const start = contents.findLastIndex(isPrompt);
  const parts = contents.slice(start + 1).flatMap((content) => content.parts);
  const results = parts.flatMap(({ functionResponse }) => functionResponse ?? []);
  const lastGood = results.findLastIndex(({ response }) => !("error" in response));
  return resolveNativeAutoEffort({
    promptText,
    hasAttachments: contents[start]?.parts.some((part) => part.inlineData),
    toolCallCount: results.length,
    recentToolErrors: results.length - 1 - lastGood,
  });
}
