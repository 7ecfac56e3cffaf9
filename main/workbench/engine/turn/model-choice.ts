import { resolveZundraAutoRoute } from "@zundra/gateway/model-routing";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import type { EngineSession } from "../session/engine-session.ts";

export interface ModelChoice {
  /** What the engine offers. */
  offered: string[];
  /** Which one answers. */
  used: string;
  /** The model that the engine asks for in the place of one that it doesn't know. */
  carrier?: string;
}

const standIn = "gemini-4-hydrogen";

const isAutomatic = ({ model, effort }: RuntimeTurnInput) =>
  model === "auto" || effort === "auto" || model.startsWith("gemini-pro-orchestrator");

/** Brings the session to the mode, the model and the thinking level of the turn. */
export async function chooseModel(
  session: EngineSession,
  input: RuntimeTurnInput,
  signal: AbortSignal,
  takesNearest = false,
): Promise<ModelChoice> {
  const { options, id, inference } = session;
  const mayEdit = input.permission === "edit" && input.executionMode !== "plan" && !input.readOnly;
  await options.select(id, "mode", mayEdit ? "accept-edits" : "default", signal);

  const offered = options.values("model");
  const route = isAutomatic(input) ? routeOf(input, inference ? undefined : offered) : undefined;
  const wanted = route?.modelId ?? input.model;
  const isOffered = offered.includes(wanted);
  const nearest = offered.includes(standIn) ? standIn : offered[0];
  const carrier = inference && !isOffered ? nearest : undefined;
  const replaces = !inference && takesNearest && !isOffered && offered.includes(standIn);
  const used = replaces ? standIn : wanted;
  await options.select(id, "model", carrier ?? used, signal);

  const level = levelOf(session, input, route?.thinkingLevel ?? input.effort, takesNearest);
  if (level) await options.select(id, "thought_level", level, signal);
  return { offered, used, ...(carrier !== undefined && { carrier }) };
}

const routeOf = (input: RuntimeTurnInput, availableModels: string[] | undefined) =>
  resolveZundraAutoRoute({
    requestedModel: input.model,
    requestedEffort: input.effort,
    availableModels,
    promptText: input.routingPrompt || input.prompt,
    executionMode: input.executionMode,
    workflowKind: input.workflowKind,
    hasAttachments: input.attachments.length > 0,
  });

function levelOf(
  { options }: EngineSession,
  input: RuntimeTurnInput,
  wanted: string,
  takesNearest: boolean,
): string | undefined {
  if (!options.has("thought_level")) {
    if (isAutomatic(input)) return undefined;
    throw new Error("Zundra does not offer the requested thinking level.");
  }
  const offered = options.values("thought_level");
  if (offered.includes(wanted)) return wanted;
  if (isAutomatic(input)) return offered.includes("high") ? "high" : offered[0];
  const isNearLow = takesNearest && wanted === "minimal" && offered.includes("low");
  return isNearLow ? "low" : input.effort;
}
