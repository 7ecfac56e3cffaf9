import { unwrapFailure } from "@zundra/gateway/gateways/gateway-failure";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import type { AppServerMessage } from "./app-server-connection.ts";

/** The words of a plan or of what went wrong, an item, or a piece of one: what a thread tells while it works. */
export type ThreadNews =
  | { type: "turn-started"; turnId: string; rootTurnId: string }
  | {
      type: "turn-ended";
      turnId: string;
      status: TurnEndStatus;
      error?: string | undefined;
      /** The model could not take all that was said. The next turn begins by shortening it. */
      isTooLong: boolean;
    }
  /** `isNew`: it has only begun. */
  | { type: "item"; item: TurnItem; isNew: boolean }
  | { type: "delta"; itemId: string; kind: DeltaKind; delta: string; index: number }
  | { type: "plan"; turnId: string; plan: PlanStep[]; explanation: string }
  | { type: "usage"; turnId: string; usage: Fields }
  | { type: "error"; message: string; willRetry: boolean; isOffline: boolean };

export type TurnEndStatus = "completed" | "failed" | "interrupted";
export type DeltaKind = "text" | "reasoning" | "output";
type PlanStep = NonNullable<TurnItem["plan"]>[number];
type Fields = Record<string, unknown>;

const deltaKinds: ReadonlyMap<string, DeltaKind> = new Map([
  ["item/agentMessage/delta", "text"],
  ["item/reasoning/summaryTextDelta", "reasoning"],
  ["item/reasoning/textDelta", "reasoning"],
  ["item/commandExecution/outputDelta", "output"],
]);

const textOf = (value: unknown) => (typeof value === "string" ? value : "");

/** Which thread a message is about; nothing for the many that are about none. */
export function threadOf({ params = {} }: AppServerMessage): string | undefined {
  const { threadId, thread } = params;
  const id = threadId ?? (isRecord(thread) ? thread.id : undefined);
  return typeof id === "string" ? id : undefined;
}

/** Reads what a thread tells. Whatever the program has no use for, or can't understand, gives nothing. */
export function readThreadNews({ method = "", params = {} }: AppServerMessage) {
  const kind = deltaKinds.get(method);
  if (kind) return readDelta(kind, params);
  return readers[method]?.(params);
}

const readers: Readonly<Record<string, (params: Fields) => ThreadNews | undefined>> = {
  "turn/started": ({ turn }) => {
    if (!isRecord(turn) || typeof turn.id !== "string") return undefined;
    const rootTurnId = textOf(turn.rootTurnId) || turn.id;
    return { type: "turn-started", turnId: turn.id, rootTurnId };
  },
  "turn/completed": ({ turn }) => {
    if (!isRecord(turn) || typeof turn.id !== "string") return undefined;
    const isKnown = turn.status === "completed" || turn.status === "interrupted";
    const status = isKnown ? (turn.status as TurnEndStatus) : "failed";
    const { error } = turn;
    const isTooLong = isRecord(error) && error.codexErrorInfo === "contextWindowExceeded";
    return { type: "turn-ended", turnId: turn.id, status, error: messageOf(error), isTooLong };
  },
  "item/started": ({ item }) => readItem(item, true),
  "item/completed": ({ item }) => readItem(item, false),
  "turn/plan/updated": ({ turnId, plan, explanation }) => {
    const steps = Array.isArray(plan) ? plan.flatMap(readStep) : [];
    if (steps.length === 0) return undefined;
    return {
      type: "plan",
      turnId: textOf(turnId),
      plan: steps,
      explanation: trimmedText(explanation),
    };
  },
  "thread/tokenUsage/updated": ({ turnId, tokenUsage }) =>
    isRecord(tokenUsage) && typeof turnId === "string"
      ? { type: "usage", turnId, usage: tokenUsage }
      : undefined,
  error: ({ error, willRetry }) => ({
    type: "error",
    message: messageOf(error) ?? "",
    willRetry: willRetry === true,
    isOffline: isRecord(error) && /waiting for network/.test(textOf(error.message)),
  }),
};

function messageOf(error: unknown): string | undefined {
  return (isRecord(error) && unwrapFailure(textOf(error.message))) || undefined;
}

function readDelta(kind: DeltaKind, params: Fields): ThreadNews | undefined {
  const { itemId, delta, summaryIndex } = params;
  if (typeof itemId !== "string" || typeof delta !== "string") return undefined;
  const index = typeof summaryIndex === "number" ? summaryIndex : 0;
  return { type: "delta", itemId, kind, delta, index };
}

function readStep(entry: unknown): PlanStep[] {
  if (!isRecord(entry)) return [];
  const step = trimmedText(entry.step) || trimmedText(entry.text);
  if (!step) return [];
  const isRunning = entry.status === "inProgress" || entry.status === "in_progress";
  const status = entry.status === "completed" ? "completed" : isRunning ? "inProgress" : "pending";
  return [{ step, status }];
}

/** An item as it is kept: the tool sends every field it knows, most of them empty. */
function readItem(item: unknown, isNew: boolean): ThreadNews | undefined {
  if (!isRecord(item) || typeof item.id !== "string" || typeof item.type !== "string") {
    return undefined;
  }
  const fields = Object.entries(item).filter(
    ([name, value]) => value !== null && !name.endsWith("Ms"),
  );
  const { contentItems, ...told } = Object.fromEntries(fields) as TurnItem & Fields;
  const status = isNew ? "inProgress" : textOf(item.status) || "completed";
  const start = isNew && item.type === "mcpToolCall" ? item.startedAtMs : undefined;
  return {
    type: "item",
    isNew,
    item: {
      ...told,
      ...(typeof start === "number" && { startedAt: new Date(start).toISOString() }),
      // Pictures that a tool gave to the agent are shown by the tool's own result.
      ...(Array.isArray(contentItems) && {
        contentItems: contentItems.filter((part) => isRecord(part) && part.type === "inputText"),
      }),
      status,
    },
  };
}
