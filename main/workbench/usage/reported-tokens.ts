import { isRecord } from "@zundra/protocol/values";
import { isCount, tokens, type UsageCounters } from "./usage-counters.ts";

/** What the services and agent tools call their counters, in the order in which they are believed. */
const spellings = {
  input: [
    "inputTokens",
    "total_input_tokens",
    "promptTokenCount",
    "prompt_token_count",
    "prompt_tokens",
  ],
  output: ["outputTokens", "output_tokens", "completion_tokens"],
  total: ["totalTokens", "total_tokens", "totalTokenCount", "total_token_count"],
  cachedInput: [
    "cachedInputTokens",
    "cache_read_input_tokens",
    "total_cached_tokens",
    "cachedContentTokenCount",
    "cached_content_token_count",
    "cache_read_tokens",
    "cached_input_tokens",
  ],
  cacheCreation: ["cacheCreationTokens", "cacheCreationInputTokens", "cache_creation_input_tokens"],
  reasoning: [
    "reasoningOutputTokens",
    "reasoning_output_tokens",
    "total_thought_tokens",
    "thoughtsTokenCount",
    "thoughts_token_count",
    "thinking_tokens",
  ],
  /** Output without reasoning. */
  candidates: ["total_output_tokens", "candidatesTokenCount", "candidates_token_count"],
};

type Report = Record<string, unknown>;

/**
 * The counters of a usage report, however it spells them; nothing is estimated. A report of a whole thread
 * gives nothing: one turn's share can't be told from it.
 */
export function reportedTokenCounts(report: unknown): UsageCounters | undefined {
  if (!isRecord(report)) return undefined;
  const read = report.reported ?? report.raw ?? report;
  if (!isRecord(read) || ("total" in read && "last" in read)) return undefined;
  const found = (key: keyof typeof spellings) =>
    spellings[key].map((name) => read[name]).find(isCount);

  const cachedInput = found("cachedInput");
  const cacheCreation = found("cacheCreation");
  const reasoning = found("reasoning");
  const candidates = found("candidates");
  const total = found("total");
  const input = found("input") ?? uncachedInput(read, cachedInput, cacheCreation);
  let output = found("output");
  if (total !== undefined) {
    if (input !== undefined && total >= input) output = total - input;
  } else if (candidates !== undefined) {
    output = reasoning === undefined ? undefined : candidates + reasoning;
  }
  return tokens({ input, output, cachedInput, cacheCreation, reasoning, total });
}

/** `input_tokens` leaves out what was cached where the report counts that apart. */
function uncachedInput(
  report: Report,
  cachedInput: number | undefined,
  cacheCreation: number | undefined,
): number | undefined {
  const { input_tokens: uncached } = report;
  if (!isCount(uncached)) return undefined;
  const hasRead = "cache_read_input_tokens" in report || "cache_read_tokens" in report;
  const hasCreation = "cache_creation_input_tokens" in report;
  if (!hasRead && !hasCreation) return uncached;
  if (cachedInput !== undefined && cacheCreation !== undefined) {
    return uncached + cachedInput + cacheCreation;
  }
  if (cachedInput !== undefined && !hasCreation) return uncached + cachedInput;
  if (cacheCreation !== undefined && !hasRead) return uncached + cacheCreation;
  return undefined;
}

interface TurnCounts {
  inputTokens: number;
  outputTokens: number;
  cachedInputTokens?: number;
}

/** An outside agent's usage report as a turn keeps it. */
export type ReportedTurnUsage =
  | { reported: Report | TurnCounts; last?: Report | TurnCounts }
  | { last: Report | TurnCounts }
  | { raw: Report };

export function reportedUsage(report: unknown): ReportedTurnUsage | undefined {
  if (!isRecord(report)) return undefined;
  const reported = turnCounts(report);
  const last = turnCounts(report.last);
  if (reported) return { reported, ...(last && { last }) };
  return last ? { last } : { raw: report };
}

function turnCounts(value: unknown): Report | TurnCounts | undefined {
  if (!isRecord(value)) return undefined;
  if (isNumber(value.inputTokens) && isNumber(value.outputTokens)) return value;
  const { input_tokens: input, output_tokens: output, cache_read_input_tokens: cached } = value;
  const { cache_creation_input_tokens: created } = value;
  if (!isNumber(input) || !isNumber(output)) return undefined;
  return {
    inputTokens: input + (isNumber(cached) ? cached : 0) + (isNumber(created) ? created : 0),
    outputTokens: output,
    ...(isNumber(cached) && { cachedInputTokens: cached }),
  };
}

function isNumber(value: unknown): value is number {
  return typeof value === "number";
}
