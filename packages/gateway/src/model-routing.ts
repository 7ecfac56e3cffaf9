import { defaultModelId, isAutomaticModel, resolveGeminiModel } from "@zundra/protocol/models";
import type { ThinkingLevel } from "@zundra/protocol/models";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { getActiveGeminiModels } from "./model-choice.ts";

const risingLevels = ["minimal", "low", "medium", "high", "xhigh"] as const;
/** What "auto" may choose, the first that is offered. */
const automaticModels = [defaultModelId, "gemini-4-neon", "gemini-4-carbon", "gemini-3.8-flash"];
/** Characters. */
const shortPrompt = 80;
const longPrompt = 2_000;
/** There is a lot to weigh. */
const longConversation = 100_000;

/** What is known of a request before a model has seen it. */
export interface PromptFacts {
  promptText?: string | undefined;
  /** How much text the prompt and the results since hold. */
  conversationChars?: number | undefined;
  executionMode?: string | undefined;
  workflowKind?: string | undefined;
  hasAttachments?: boolean | undefined;
  /** Calls that the agent has made since the prompt. */
  toolCallCount?: number | undefined;
  /** How many of the latest calls failed in a row. */
  recentToolErrors?: number | undefined;
}

export interface RouteFacts extends PromptFacts {
  requestedModel: string;
  /** "auto", or the level that the user has set. */
  requestedEffort: string;
  /** Without them those that the user has chosen for the whole program. */
  availableModels?: readonly string[] | undefined;
}

export interface AutoRoute {
  modelId: string;
  /** The same, as the Gemini API is asked for it. */
  geminiModel: string;
  thinkingLevel: ThinkingLevel;
  reason: string;
}

/** The model and thinking level of a request. Nothing when "auto" may choose none that is offered. */
export function resolveZundraAutoRoute(facts: RouteFacts): AutoRoute | undefined {
  const modelId = chooseModel(facts);
  if (!modelId) return undefined;
  const wished =
    facts.requestedEffort === "auto"
      ? levelFor(facts)
      : { level: facts.requestedEffort, reason: "requested" };
  return {
    modelId,
    geminiModel: modelId,
    thinkingLevel: clampThinkingLevel(
      wished.level,
      resolveGeminiModel(modelId)?.thinkingLevels ?? ["low", "medium", "high"],
    ),
    reason: wished.reason,
  };
}

/** How hard an agent on an account of its own should think, when the user leaves that open. */
export const resolveNativeAutoEffort = (facts: PromptFacts): ThinkingLevel => levelFor(facts).level;

/** The one of `levels` that comes nearest to `level`; the lower one of two that are as near. */
export function clampThinkingLevel<Level extends string>(
  level: string,
  levels: readonly Level[],
): Level {
  const wished = rank(level);
  const distance = (candidate: string) => Math.abs(rank(candidate) - wished);
  return levels.reduce((best, candidate) => {
    const further = distance(candidate) - distance(best);
    return further < 0 || (further === 0 && rank(candidate) < rank(best)) ? candidate : best;
  });
}

/** Agents know one level above our highest, and "none" below our lowest. */
function rank(level: string): number {
  if (level === "max") return risingLevels.length;
  if (level === "none") return -1;
  const index = (risingLevels as readonly string[]).indexOf(level);
  return index === -1 ? risingLevels.indexOf("medium") : index;
}

function chooseModel({ requestedModel, availableModels }: RouteFacts): string | undefined {
  const offered = availableModels ?? getActiveGeminiModels().map(({ id }) => id);
  if (!isAutomaticModel(requestedModel)) {
    return resolveGeminiModel(requestedModel)?.geminiModel ?? requestedModel;
  }
  return automaticModels.find((id) => offered.includes(id));
}

function levelFor(facts: PromptFacts): { level: ThinkingLevel; reason: string } {
  const { promptText = "", workflowKind, toolCallCount = 0, recentToolErrors = 0 } = facts;
  const { conversationChars = 0 } = facts;
  if (facts.executionMode === "plan") return { level: "high", reason: "plan" };
  if (workflowKind && ["plan", "review", "goal"].includes(workflowKind)) {
    return { level: "high", reason: workflowKind };
  }
  if (facts.hasAttachments) return { level: "high", reason: "attachments" };
  if (recentToolErrors >= 2) return { level: "high", reason: "errors" };
  if (promptText.length > longPrompt || conversationChars > longConversation) {
    return { level: "high", reason: "long" };
  }
  if (promptText.length < shortPrompt && toolCallCount === 0) {
    return { level: "low", reason: "short" };
  }
  return { level: "medium", reason: "ordinary" };
}

const isPrompt = ({ role, parts }: Record<string, unknown>) =>
  role !== "model" && !recordsIn(parts).some(({ functionResponse }) => functionResponse);

/** What a request for content tells of the step that it asks for. The whole conversation stands in it. */
export function inspectGenerateContentStepSignals(body: unknown): PromptFacts {
  const contents = recordsIn(isRecord(body) ? body.contents : undefined);
  const prompt = contents.findLastIndex(isPrompt);
  const later = contents.slice(prompt + 1).flatMap(({ parts }) => recordsIn(parts));
  const promptParts = recordsIn(contents[prompt]?.parts);
  const results = later.flatMap(({ functionResponse }) => functionResponse ?? []);
  const lastGood = results.findLastIndex(
    (result) => !isErrorLikeResult(isRecord(result) ? result.response : undefined),
  );
  return {
    promptText: textOf(promptParts.findLast(({ text }) => textOf(text).trim())?.text) || undefined,
    hasAttachments: promptParts.some(({ inlineData, fileData }) => inlineData ?? fileData),
    toolCallCount: results.length,
    recentToolErrors: results.length - 1 - lastGood,
  };
}

/** The same for a request in steps. */
export function inspectInteractionStepSignals(
  steps: readonly Record<string, unknown>[],
): Pick<PromptFacts, "promptText"> {
  const written = steps
    .filter(({ type }) => type === "user_input")
    .flatMap(({ content }) => recordsIn(content))
    .flatMap(({ text }) => textOf(text).trim() || []);
  return { promptText: written.at(-1) };
}

/** How much text a tool's result holds, in characters, however deep it lies. */
export function taskTextChars(value: unknown): number {
  if (typeof value === "string") return value.length;
  if (typeof value !== "object" || value === null) return 0;
  return Object.values(value).reduce((sum: number, part) => sum + taskTextChars(part), 0);
}

/** Whether a tool's result, or the item that shows it, tells of a failure. */
export const isErrorLikeResult = (value: unknown): boolean =>
  isRecord(value) &&
  (value.isError === true ||
    Boolean(value.error) ||
    value.status === "failed" ||
    value.status === "error");
