import * as z from "zod/mini";
import {
  type ScheduledTask,
  scheduledTaskSchema,
  type ScheduleRun,
  scheduleRunSchema,
} from "@zundra/protocol/records/schedules";
import { isRecord, textStart } from "@zundra/protocol/values";
import {
  currentTimeZone,
  laterRun,
  runAfterClockChange,
  runInOtherZone,
} from "./schedule-timing.ts";

export const keptRuns = 12;
const keptReceipts = 2048;
const longWaitMs = 12 * 3_600_000;

/** What `schedules.json` holds. */
export interface ScheduleDocument {
  tasks: ReadonlyMap<string, ScheduledTask>;
  /** By chat and submission key: the task that the submission made. */
  receipts: ReadonlyMap<string, string>;
  /** In which the next runs were worked out. */
  timeZone: string;
  /** Everything else in the file, which is written back as it was. */
  rest: Record<string, unknown>;
}

export const noSchedules = (): ScheduleDocument => ({
  tasks: new Map(),
  receipts: new Map(),
  timeZone: currentTimeZone(),
  rest: {},
});

/** Reads a file's text and brings its tasks up to `now`; fails when they can't all be kept. */
export function readSchedules(text: string, now: number): ScheduleDocument {
  const document: unknown = JSON.parse(text);
  if (!isRecord(document) || document.version !== 1 || !Array.isArray(document.tasks)) {
    throw new Error("Unknown format of scheduled tasks.");
  }
  const { tasks, submissionReceipts = [], timeZone: savedZone, ...rest } = document;
  if (!Array.isArray(submissionReceipts) || !submissionReceipts.every(isReceipt)) {
    throw new Error("Unknown format of schedule receipts.");
  }
  const read = tasks.map((value: unknown) => readTask(value, now));
  const byId = new Map(read.map((task) => [task.id, task]));
  if (byId.size < read.length) throw new Error("Two scheduled tasks have the same identity.");
  const timeZone = currentTimeZone();
  const saved: ScheduleDocument = {
    tasks: byId,
    receipts: new Map(submissionReceipts.slice(-keptReceipts)),
    timeZone: typeof savedZone === "string" ? savedZone : timeZone,
    rest,
  };
  const here = inTimeZone(saved, timeZone, now);
  return {
    ...here,
    tasks: new Map([...here.tasks].map(([id, task]) => [id, afterRestart(task, now)])),
  };
}

/** Plans the tasks that are switched on anew. The same document comes back when nothing changes. */
export function withNextRuns(
  document: ScheduleDocument,
  nextRun: (task: ScheduledTask) => string | null,
): ScheduleDocument {
  const tasks = new Map(document.tasks);
  for (const [id, task] of document.tasks) {
    const nextRunAt = task.enabled ? nextRun(task) : task.nextRunAt;
    if (nextRunAt !== task.nextRunAt) tasks.set(id, { ...task, nextRunAt });
  }
  const hasChanged = [...tasks].some(([id, task]) => task !== document.tasks.get(id));
  return hasChanged ? { ...document, tasks } : document;
}

export function inTimeZone(
  document: ScheduleDocument,
  timeZone: string,
  now: number,
): ScheduleDocument {
  const { timeZone: left } = document;
  if (timeZone === left) return document;
  return { ...withNextRuns(document, (task) => runInOtherZone(task, left, now)), timeZone };
}

export function writeSchedules({ tasks, receipts, timeZone, rest }: ScheduleDocument): string {
  const state = { version: 1, tasks: inOrder(tasks), submissionReceipts: [...receipts], timeZone };
  return JSON.stringify({ ...rest, ...state });
}

/** The next to run comes first, tasks without a next time last. */
export function inOrder(tasks: ReadonlyMap<string, ScheduledTask>): ScheduledTask[] {
  const last = "~";
  return [...tasks.values()].toSorted(
    (a, b) =>
      compare(a.nextRunAt ?? last, b.nextRunAt ?? last) || compare(b.createdAt, a.createdAt),
  );
}

function compare(a: string, b: string): number {
  return a === b ? 0 : a < b ? -1 : 1;
}

function isReceipt(value: unknown): value is [string, string] {
  return (
    Array.isArray(value) && value.length === 2 && value.every((text) => typeof text === "string")
  );
}

function readTask(value: unknown, now: number): ScheduledTask {
  if (
    !isRecord(value) ||
    typeof value.id !== "string" ||
    typeof value.chatId !== "string" ||
    typeof value.prompt !== "string"
  ) {
    throw new Error("A scheduled task is incomplete.");
  }
  const nextRunAt = Date.parse(String(value.nextRunAt));
  const task = usableFields(scheduledTaskSchema.shape, value, {
    title: textStart(value.prompt, 48),
    cwd: "",
    agent: "zundra",
    model: "",
    effort: "medium",
    permission: "ask",
    kind: "once",
    scheduleText: "Scheduled",
    enabled: true,
    runCount: 0,
    createdAt: new Date(now).toISOString(),
  }) as ScheduledTask;
  return {
    ...task,
    runCount: Math.max(task.runCount, 0),
    nextRunAt: Number.isNaN(nextRunAt) ? null : new Date(nextRunAt).toISOString(),
    runs: readRuns(value.runs),
  };
}

/** Fields of the wrong type get their default, or are left out; fields that we don't know stay. */
function usableFields(
  shape: Record<string, z.core.$ZodType>,
  value: Record<string, unknown>,
  defaults: Record<string, unknown> = {},
): Record<string, unknown> {
  const isUsable = ([name, field]: [string, unknown]) =>
    !shape[name] || z.safeParse(shape[name], field).success;
  return { ...defaults, ...Object.fromEntries(Object.entries(value).filter(isUsable)) };
}

function readRuns(value: unknown): ScheduleRun[] {
  const runs = Array.isArray(value) ? value.filter(isRecord) : [];
  return runs
    .map((run) => usableFields(scheduleRunSchema.shape, run) as ScheduleRun)
    .filter(({ id, status, startedAt }) => id !== undefined && status && startedAt !== undefined)
    .slice(-keptRuns);
}

const closedDuringRun =
  "Zundra closed before this run finished. Review the chat before trying again.";

/** What became of a task while the program was closed. What fell due meanwhile is skipped. */
function afterRestart(task: ScheduledTask, now: number): ScheduledTask {
  const time = new Date(now).toISOString();
  const runs = task.runs?.map((run) =>
    isUnderWay(run)
      ? { ...run, status: "interrupted" as const, finishedAt: time, error: closedDuringRun }
      : run,
  );
  const lastRun = runs?.at(-1);
  const changed: ScheduledTask = {
    ...task,
    runs,
    ...(lastRun?.status === "interrupted" && {
      lastStatus: "interrupted",
      lastError: lastRun.error,
    }),
  };
  if (task.preparingPrompt) {
    return withoutPreparation(
      changed,
      "Instruction preparation stopped when Zundra closed. Review this task before running it.",
    );
  }
  return task.enabled && task.nextRunAt ? afterAbsence(changed, task.nextRunAt, now) : changed;
}

function afterAbsence(task: ScheduledTask, dueAt: string, now: number): ScheduledTask {
  if (Date.parse(dueAt) > now) return { ...task, nextRunAt: runAfterClockChange(task, now) };
  const next = laterRun(task, now);
  if (next === undefined && task.kind !== "once") return task;
  const missed = {
    lastStatus: "missed",
    lastError: "Zundra was closed at the scheduled time. Run this task now or choose a new time.",
  } as const;
  if (next === undefined) return { ...task, enabled: false, nextRunAt: null, ...missed };
  // Who opens the program a little too late every day would wait for ever, and never know.
  const isSoon = next !== null && Date.parse(next) - now < longWaitMs;
  return { ...task, nextRunAt: next, ...(!isSoon && missed) };
}

/** The user's own words stay the prompt, and the task waits for the user. */
export function withoutPreparation(task: ScheduledTask, lastError: string): ScheduledTask {
  return {
    ...task,
    preparingPrompt: undefined,
    enabled: false,
    nextRunAt: null,
    promptInfo: { source: "original", reason: "unavailable" },
    lastStatus: "interrupted",
    lastError,
  };
}

export function isUnderWay(run: ScheduleRun): boolean {
  return run.status === "queued" || run.status === "running";
}

export function receiptKey(chatId: string, submissionKey: string): string {
  return `${chatId}:${submissionKey}`;
}

export function withReceipt(
  receipts: ReadonlyMap<string, string>,
  key: string,
  taskId: string,
): ReadonlyMap<string, string> {
  return new Map([...new Map(receipts).set(key, taskId)].slice(-keptReceipts));
}
