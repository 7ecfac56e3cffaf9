import type { AgentModel } from "@zundra/protocol/records/agents";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { chatOrConfig } from "../../../facts/open-chat.ts";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";

/** How full the model's memory of a chat is. */
export type ContextUsage =
  | { state: "compacting" | "compacted" | "unknown" }
  | { state: "known"; used: number; total: number; percent: number };

const isCount = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;
const isSize = (value: unknown): value is number => isCount(value) && value > 0;

const failed = new Set(["failed", "interrupted", "declined", "cancelled", "error"]);

const isCompaction = ({ type, status = "" }: TurnItem) =>
  type === "contextCompaction" && !failed.has(status);

interface Tokens {
  totalTokens?: unknown;
  inputTokens?: unknown;
  outputTokens?: unknown;
}

/** What a turn tells of its use, in one of the ways in which agents do. */
function reportOf({ contextUsage, usage }: TurnRecord) {
  const told = isRecord(usage) ? usage : {};
  const tokens = [told.last, told.reported].find(
    (record): record is Tokens =>
      isRecord(record) &&
      [record.totalTokens, record.inputTokens, record.outputTokens].some(isCount),
  );
  const context =
    isCount(contextUsage?.used) && isSize(contextUsage.size) ? contextUsage : undefined;
  if (!context && !tokens) return undefined;
  const window = isSize(told.modelContextWindow) ? told.modelContextWindow : 0;
  return { context, tokens, window, isOfLastCall: isRecord(told.last) };
}

function tokensUsed({ totalTokens, inputTokens, outputTokens }: Tokens): number {
  if (isSize(totalTokens)) return totalTokens;
  return [inputTokens, outputTokens].filter(isCount).reduce((sum, count) => sum + count, 0);
}

type Models = readonly (AgentModel & { contextWindow?: unknown })[] | undefined;

/** How much a model can hold, as far as anybody says. */
function windowOf({ settings }: WorkspaceSnapshot, model: string): number {
  const { models, availableModels, agentModels } = settings;
  const lists: Models[] = [models, availableModels, agentModels?.codex, agentModels?.claude];
  const known = lists
    .flatMap((list) => list ?? [])
    .find(({ id, contextWindow }) => id === model && isSize(contextWindow));
  if (known) return Number(known.contextWindow);
  if (/^claude-/i.test(model)) return 200_000;
  return /^gemini-/i.test(model) ? 1_048_576 : 0;
}

function totalOf(snapshot: WorkspaceSnapshot, turn: TurnRecord): number {
  const report = reportOf(turn);
  const model = chatOrConfig(snapshot).model ?? "";
  const window = windowOf(snapshot, model);
  const reported = report?.context?.size || report?.window || 0;
  // What another model has reported says nothing about this one.
  const isSameWindow =
    !turn.model ||
    turn.model === model ||
    (window > 0 && windowOf(snapshot, turn.model) === window);
  const usual = snapshot.agent === "codex" ? 0 : 1_048_576;
  return (isSameWindow && reported) || window || usual || reported;
}

const tellingTurns = new WeakMap<readonly TurnRecord[], TurnRecord | null>();

/** The last turn that tells of its use. It is looked for once in each state of a chat, not at each key. */
function tellingTurnOf(turns: readonly TurnRecord[]): TurnRecord | null {
  const known = tellingTurns.get(turns);
  if (known !== undefined) return known;
  const turn = turns.findLast((entry) => entry.items.some(isCompaction) || reportOf(entry));
  tellingTurns.set(turns, turn ?? null);
  return turn ?? null;
}

/** Nothing before the first turn. */
export function contextUsageOf(snapshot: WorkspaceSnapshot): ContextUsage | undefined {
  const turns = snapshot.chat?.turns ?? [];
  if (turns.length === 0) return undefined;
  const turn = tellingTurnOf(turns);
  const compaction = turn?.items.findLast(isCompaction);
  if (compaction) {
    return { state: compaction.status === "completed" ? "compacted" : "compacting" };
  }
  const report = turn && reportOf(turn);
  const total = report ? totalOf(snapshot, turn) : 0;
  if (!report || total === 0) return { state: "unknown" };

  const { context, tokens, isOfLastCall } = report;
  const all = context?.used ?? tokensUsed(tokens ?? {});
  // Without the last call alone, the figures are of all calls together.
  const used = isOfLastCall ? all : Math.min(all, total);
  const share = Math.round((used / total) * 100);
  return { state: "known", used, total, percent: used && Math.max(1, Math.min(share, 100)) };
}
