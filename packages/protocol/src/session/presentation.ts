import { isRecord } from "../values.ts";
import type { SessionSummary, TokenBreakdown, TurnUsage } from "./records.ts";

/** The summary with what was chosen while a turn runs, as the user will find it afterwards. */
export function presentSessionSummary(summary: SessionSummary): SessionSummary {
  // Nearly all have none, and thousands are listed at once.
  if (!summary.pendingSelection) return summary;
  const { pendingSelection, ...settled } = summary;
  return { ...settled, ...pendingSelection };
}

/** Lets the pending choice hold once no turn runs any more. */
export function settleSessionSelection(summary: SessionSummary): SessionSummary {
  const isBusy = summary.status === "running" || summary.status === "waiting";
  return summary.pendingSelection && !isBusy ? presentSessionSummary(summary) : summary;
}

/** An answer of the service with its chat, or its list of chats, as the user is to see them. */
export function presentSessionResult<Result>(result: Result): Result {
  if (!isRecord(result)) return result;
  const { chat, chats } = result;
  if (isRecord(chat) && chat.pendingSelection) {
    return { ...result, chat: presentSessionSummary(chat as SessionSummary) };
  }
  if (!Array.isArray(chats)) return result;
  return {
    ...result,
    chats: chats.map((chat: unknown) =>
      isRecord(chat) ? presentSessionSummary(chat as SessionSummary) : chat,
    ),
  };
}

const tokenFigures = [
  "inputTokens",
  "outputTokens",
  "cachedInputTokens",
  "cacheCreationInputTokens",
  "totalTokens",
  "reasoningOutputTokens",
] as const;

const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

function readTokens(value: unknown): TokenBreakdown | undefined {
  if (!isRecord(value)) return undefined;
  const { cacheCreationInputTokens = value.cacheWriteInputTokens } = value;
  const figures: Record<string, unknown> = { ...value, cacheCreationInputTokens };
  const counts = tokenFigures
    .map((name) => [name, figures[name]] as const)
    .filter(([, figure]) => isCount(figure));
  return counts.length > 0 ? Object.fromEntries(counts) : undefined;
}

/** Takes the figures out of what an agent tool reports of its use; nothing when it reports none. */
export function normalizeNativeTokenUsage(value: unknown): TurnUsage | undefined {
  if (!isRecord(value)) return undefined;
  const { modelContextWindow } = value;
  const usage = {
    ...readTokens(value),
    ...(isCount(modelContextWindow) && { modelContextWindow }),
  };
  const parts = ["last", "total", "reported"] as const;
  const breakdowns = parts
    .map((name) => [name, readTokens(value[name])] as const)
    .filter(([, tokens]) => tokens !== undefined);
  const whole = { ...usage, ...Object.fromEntries(breakdowns) };
  return Object.keys(whole).length > 0 ? whole : undefined;
}
