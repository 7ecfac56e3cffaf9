import { isRecord } from "@zundra/protocol/values";
import type { TurnHappening } from "../../contracts/runtime-contract.ts";
import { ZundraAcpError } from "../acp/acp-error.ts";
import { isCount } from "../session/session-facts.ts";

export type TurnStatus = Extract<TurnHappening, { type: "completed" }>["status"];

export interface PromptEnd {
  status: TurnStatus;
  error?: string;
}

const failures: Readonly<Record<string, string>> = {
  max_tokens: "Zundra reached the model output limit.",
  max_turn_requests: "Zundra reached the request limit for this turn.",
  refusal: "The model refused to complete this request.",
};

/** What it means why the engine stopped. */
export function endOf(stopReason: unknown, isCancelled: boolean): PromptEnd {
  const hasStopped = stopReason === "cancelled" || (isCancelled && stopReason === "end_turn");
  if (hasStopped) return { status: "interrupted" };
  if (isCancelled) {
    const error = "The Zundra agent ended without confirming cancellation.";
    return { status: "failed", error };
  }
  if (stopReason === "end_turn") return { status: "completed" };
  const error = failures[String(stopReason)] ?? "Zundra did not return a recognized turn result.";
  return { status: "failed", error };
}

/** Only what the program itself has written may be shown: other texts can hold parts of the conversation. */
export function endAfter(failure: unknown, isCancelled: boolean): PromptEnd {
  if (isCancelled) return { status: "interrupted" };
  const message = failure instanceof Error ? failure.message : "";
  const isOurs = failure instanceof ZundraAcpError || /^Zundra(?:'s| could not bind)/.test(message);
  return {
    status: "failed",
    error: isOurs ? message : "The Zundra agent connection ended before the turn completed.",
  };
}

const usageFields = {
  inputTokens: "inputTokens",
  outputTokens: "outputTokens",
  cachedReadTokens: "cachedInputTokens",
  cachedWriteTokens: "cacheCreationInputTokens",
  totalTokens: "totalTokens",
  thoughtTokens: "reasoningOutputTokens",
};

/** What the engine says that a prompt has used; nothing unless it says how much was read and written. */
export function usageOf(answer: unknown): Record<string, number> | undefined {
  const usage = isRecord(answer) && isRecord(answer.usage) ? answer.usage : {};
  if (!isCount(usage.inputTokens) || !isCount(usage.outputTokens)) return undefined;
  const counts = Object.entries(usageFields).flatMap(([name, ours]) =>
    isCount(usage[name]) ? [[ours, usage[name]]] : [],
  );
  return Object.fromEntries(counts) as Record<string, number>;
}
