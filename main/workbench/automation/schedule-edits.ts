import { randomUUID } from "node:crypto";
import {
  buildStructuredScheduleSpec,
  type ScheduleSpec,
  type ScheduleTiming,
} from "@zundra/gateway/schedule-input/structured-input";
import type { ScheduledTask, SchedulePromptInfo } from "@zundra/protocol/records/schedules";
import { textStart, trimmedText } from "@zundra/protocol/values";
import { firstRun, laterRun, resumedRun } from "./schedule-timing.ts";

const maximumTitleLength = 60;

type Optional =
  | "userRequest"
  | "promptInfo"
  | "preparingPrompt"
  | "submissionKey"
  | "requestFingerprint"
  | "cronExpression"
  | "intervalMs"
  | "runAt";

/** What a new task is made from. Without a time of its own, a single run comes in a minute. */
export type ScheduleTaskInput = Pick<
  ScheduledTask,
  | "chatId"
  | "prompt"
  | "kind"
  | "scheduleText"
  | "cwd"
  | "agent"
  | "model"
  | "effort"
  | "permission"
> &
  Partial<Pick<ScheduledTask, Optional | "title">>;

export interface ScheduleChanges extends ScheduleTiming {
  prompt?: string;
  title?: string;
  userRequest?: string;
  promptInfo?: SchedulePromptInfo;
  scheduleText?: string;
  enabled?: boolean;
}

export function newTask(input: ScheduleTaskInput, now: number): ScheduledTask {
  const prompt = neededPrompt(input.prompt);
  const { title, kind, cronExpression, intervalMs, runAt, ...given } = input;
  const { nextRunAt, ...trigger } = firstRun({ kind, cronExpression, intervalMs, runAt }, now);
  return {
    ...given,
    ...trigger,
    id: randomUUID(),
    title: titleText(trimmedText(title) || prompt),
    prompt,
    nextRunAt,
    enabled: true,
    runCount: 0,
    createdAt: new Date(now).toISOString(),
  };
}

/** Fails, with a sentence for the user, before anything has changed. */
export function editedTask(
  task: ScheduledTask,
  changes: ScheduleChanges,
  now: number,
): ScheduledTask {
  const prompt = neededPrompt(changes.prompt ?? task.prompt);
  const timing = changedTiming(changes);
  const isOtherRequest = [timing, changes.prompt, changes.title].some((part) => part !== undefined);
  const edited: ScheduledTask = {
    ...task,
    ...(timing
      ? retimed(timing, changes.scheduleText, now)
      : { scheduleText: trimmedText(changes.scheduleText) || task.scheduleText }),
    ...(isOtherRequest && { requestFingerprint: undefined }),
    prompt,
    userRequest: changes.userRequest ?? task.userRequest,
    promptInfo: changes.promptInfo ?? task.promptInfo,
  };
  edited.title = editedTitle(task, edited, changes.title);
  if (timing) edited.nextRunAt = laterRun(edited, now) ?? edited.nextRunAt;
  if (timing && isSpent(task) && changes.enabled !== false) {
    const anew = { ...edited, lastStatus: undefined, lastError: undefined };
    return switchedTask(anew, true, now);
  }
  if (changes.enabled !== undefined) return switchedTask(edited, changes.enabled, now);
  return task.enabled ? edited : { ...edited, nextRunAt: null };
}

/** It has had its only run, or missed it. Who gives it another time wants it to run once more. */
const isSpent = ({ kind, enabled, lastStatus }: ScheduledTask) =>
  kind === "once" && !enabled && lastStatus !== undefined;

/** Switched on, a task runs next as if it were made now. */
export function switchedTask(task: ScheduledTask, enabled: boolean, now: number): ScheduledTask {
  return { ...task, enabled, nextRunAt: enabled ? resumedRun(task, now) : null };
}

function changedTiming(changes: ScheduleChanges): ScheduleTiming | undefined {
  const { kind, delayMinutes, intervalMinutes, timeOfDay, daysOfWeek, runAt, cronExpression } =
    changes;
  const timing = {
    kind,
    delayMinutes,
    intervalMinutes,
    timeOfDay,
    daysOfWeek,
    runAt,
    cronExpression,
  };
  return Object.values(timing).some((field) => field !== undefined) ? timing : undefined;
}

function retimed(timing: ScheduleTiming, scheduleText: string | undefined, now: number) {
  const spec = buildStructuredScheduleSpec({ ...timing, scheduleText }, now);
  return { ...triggerOf(spec), nextRunAt: spec.nextRunAt };
}

/** With the fields of the other kinds, so that an edited task loses them. */
export function triggerOf(spec: ScheduleSpec) {
  const { kind, scheduleText } = spec;
  return {
    kind,
    scheduleText,
    cronExpression: kind === "cron" ? spec.cronExpression : undefined,
    intervalMs: kind === "interval" ? spec.intervalMs : undefined,
    runAt: kind === "once" ? spec.runAt : undefined,
  };
}

/** A title that nobody chose follows the request. */
function editedTitle(before: ScheduledTask, after: ScheduledTask, title?: string): string {
  const isDefault = before.title === titleText(requestOf(before));
  if (title === undefined && !isDefault) return before.title;
  return titleText(trimmedText(title) || requestOf(after));
}

function requestOf({ userRequest, prompt }: ScheduledTask): string {
  return userRequest || prompt;
}

export function titleText(text: string): string {
  return textStart(text.trim().replace(/\s+/g, " "), maximumTitleLength);
}

function neededPrompt(text: unknown): string {
  const prompt = trimmedText(text);
  if (!prompt) throw new Error("Provide a prompt for the scheduled task.");
  return prompt;
}
