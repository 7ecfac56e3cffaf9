import { randomUUID } from "node:crypto";
import type { GoalState } from "@zundra/protocol/records/goals";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";

const defaultIterations = 8;
export const maximumIterations = 25;

/** The turns that a goal may take, whatever was asked for. */
export function clampMaxIterations(value: unknown): number {
  const number = Number(value);
  if (!Number.isFinite(number) || number < 1) return defaultIterations;
  return Math.min(Math.round(number), maximumIterations);
}

/** The goals of all chats. Fails for a file that can't be read. */
export const readGoals = (path: string, now: string): GoalState[] =>
  readJsonState(path, { empty: () => [], accept: (document) => acceptGoals(document, now) });

export function writeGoals(path: string, goals: readonly GoalState[]): void {
  atomicJson(path, { version: 1, goals });
}

function acceptGoals(document: unknown, now: string): GoalState[] {
  if (!isRecord(document) || document.version !== 1 || !Array.isArray(document.goals)) {
    throw new Error("Unknown format of saved goals.");
  }
  return document.goals.flatMap((goal: unknown) => readGoal(goal, now) ?? []);
}

const endStates = ["completed", "failed", "stopped"] as const;

/** A goal that ran when the program ended waits for the user. */
function readGoal(value: unknown, now: string): GoalState | undefined {
  if (!isRecord(value)) return undefined;
  const { id, chatId, objective, lastSummary, lastError, completedAt } = value;
  const criteria = trimmedText(value.criteria);
  if (typeof chatId !== "string" || typeof objective !== "string") return undefined;
  return {
    id: typeof id === "string" && id ? id : randomUUID(),
    chatId,
    objective,
    ...(criteria && { criteria }),
    maxIterations: clampMaxIterations(value.maxIterations),
    iteration: Math.max(Number(value.iteration) || 1, 1),
    status: endStates.find((state) => state === value.status) ?? "paused",
    ...(typeof lastSummary === "string" && { lastSummary }),
    ...(typeof lastError === "string" && { lastError }),
    startedAt: typeof value.startedAt === "string" ? value.startedAt : now,
    updatedAt: typeof value.updatedAt === "string" ? value.updatedAt : now,
    ...(typeof completedAt === "string" && { completedAt }),
  };
}
