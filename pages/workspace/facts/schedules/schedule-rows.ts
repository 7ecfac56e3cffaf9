import type { Translate } from "@zundra/localization/strings";
import { agentNameFor } from "@zundra/protocol/agents";
import type {
  ScheduledTask,
  SchedulePromptInfo,
  ScheduleRun,
} from "@zundra/protocol/records/schedules";
import type { IconName } from "../icons/icon-drawings.ts";
import { friendlyErrorText } from "../errors/error-feedback.ts";
import { cadences, days, formatScheduleTime, scheduleFormFromTask } from "./schedule-form.ts";

export type ScheduleState =
  | "preparing"
  | "scheduled"
  | "running"
  | "queued"
  | "paused"
  | "completed"
  | "dispatched"
  | "failed"
  | "interrupted"
  | "missed";

const told = new Set(["running", "queued", "failed", "interrupted", "missed"]);

/** What a task does, or what became of it. */
export function scheduleRunState(task: ScheduledTask): ScheduleState {
  const { preparingPrompt, lastStatus, enabled, kind, runCount } = task;
  if (preparingPrompt) return "preparing";
  if (lastStatus && told.has(lastStatus)) return lastStatus;
  if (enabled) return "scheduled";
  if (kind !== "once") return "paused";
  if (lastStatus === "completed") return "completed";
  return lastStatus === "dispatched" || runCount > 0 ? "dispatched" : "paused";
}

/** "dispatched" says nothing to anybody. */
export const stateLabel = (state: ScheduleState, t: Translate): string | undefined =>
  state === "dispatched" ? undefined : t(`schedule.state.${state}`);

export const stateIcons: Partial<Record<ScheduleState, IconName>> = {
  failed: "alert",
  interrupted: "alert",
  paused: "pause",
  completed: "check",
};

const units = [
  ["hour", 3_600_000],
  ["minute", 60_000],
  ["second", 1000],
] as const;

function durationText(milliseconds: number, language: string): string {
  const isWhole = milliseconds % units[0][1] === 0;
  const [unit, length] = isWhole ? units[0] : milliseconds < units[1][1] ? units[2] : units[1];
  const format = { style: "unit", unit, unitDisplay: "short", maximumFractionDigits: 3 } as const;
  return new Intl.NumberFormat(language, format).format(milliseconds / length);
}

/** How often a task runs, and at which time. */
export function scheduleSummary(
  task: ScheduledTask,
  t: Translate,
  language: string,
): { frequency: string; detail: string } {
  const { kind, runAt, nextRunAt, intervalMs, cronExpression, scheduleText } = task;
  if (kind === "once") {
    const detail = formatScheduleTime(runAt ?? nextRunAt, language);
    return { frequency: t("schedule.kindOnce"), detail };
  }
  if (kind === "interval") {
    const duration = intervalMs && durationText(intervalMs, language);
    const frequency = duration ? t("schedule.everyInterval", { duration }) : scheduleText;
    return { frequency, detail: "" };
  }
  if (!cronExpression) return { frequency: scheduleText || t("schedule.cadenceCron"), detail: "" };
  const { cadence, time, cron, days: chosen } = scheduleFormFromTask(task);
  if (cadence === "weekly") {
    const names = chosen.map((day) => t(days.find(([code]) => code === day)?.[1] ?? ""));
    return { frequency: names.join(", "), detail: time };
  }
  const key = cadences.find(([name]) => name === cadence)?.[1] ?? "";
  return { frequency: t(key), detail: cadence === "cron" ? cron : time };
}

export const joined = (...parts: (string | undefined)[]): string =>
  parts.filter(Boolean).join(" · ");

/** When a task last ran, planned apart from it. */
export function lastTimeOf({ runs, lastRunAt }: ScheduledTask): string | undefined {
  const run = runs?.at(-1);
  return run?.finishedAt ?? run?.startedAt ?? lastRunAt;
}

/** The second line of a row that isn't open, without its state. */
export function rowMeta(task: ScheduledTask, t: Translate, language: string): string {
  const { frequency, detail } = scheduleSummary(task, t, language);
  const state = scheduleRunState(task);
  if (task.enabled && task.nextRunAt) {
    const time = formatScheduleTime(task.nextRunAt, language);
    return joined(frequency, t("schedule.nextTime", { time }));
  }
  const last = formatScheduleTime(lastTimeOf(task), language);
  if (!last || state === "paused" || state === "missed") return joined(frequency, detail);
  if (state === "completed") return last;
  return joined(
    frequency,
    state === "dispatched" ? t("schedule.triggeredTime", { time: last }) : last,
  );
}

/** Who does the work. */
export function bindingText(
  { agent, model, effort }: Pick<ScheduleRun, "agent" | "model" | "effort">,
  t: Translate,
  modelName: (id: string, agent?: string) => string,
): string {
  return joined(
    agent && agentNameFor(agent),
    model && modelName(model, agent),
    effort && t(`effort.${effort}`),
  );
}

/**
 * What went wrong. Why a run didn't begin is told in the program's own words; what an agent or a service said of its
 * failure later is for nobody's eyes.
 */
export function scheduleErrorText(
  { lastError, lastStatus, runs }: ScheduledTask,
  t: Translate,
): string | undefined {
  const isForeign = lastStatus === "failed" && runs?.at(-1)?.turnId !== undefined;
  if (!lastError || !(isForeign || lastError.startsWith("[zundra:"))) return lastError;
  return friendlyErrorText(lastError, t);
}

/** Why the user's own words are the prompt. */
export const promptOriginalNote = (
  info: SchedulePromptInfo | undefined,
  t: Translate,
): string | undefined =>
  info?.source === "original" && info.reason
    ? t(`schedule.promptOriginal.${info.reason}`)
    : undefined;
