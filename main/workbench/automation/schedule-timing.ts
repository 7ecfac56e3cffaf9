import { isAtFixedHours, parseCron } from "@zundra/gateway/schedule-input";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";

const shortestIntervalMs = 10_000;
/** For a single run without a time of its own, or whose time has passed. */
const shortDelayMs = 60_000;

type Trigger = Pick<ScheduledTask, "kind" | "cronExpression" | "intervalMs" | "runAt"> &
  Partial<Pick<ScheduledTask, "runs">>;

/** The first run of a new task, and its trigger as it is stored; fails with a sentence for the user. */
export function firstRun(
  { kind, cronExpression, intervalMs, runAt }: Partial<Trigger>,
  now: number,
) {
  if (kind === "cron") {
    if (!cronExpression) throw new Error("Cron schedule requires a 5-field cron expression.");
    const next = parseCron(cronExpression, now);
    if (!next) throw new Error("Invalid 5-field cron expression.");
    return { kind, cronExpression, nextRunAt: next.toISOString() };
  }
  if (kind === "interval") {
    if (!intervalMs || !(intervalMs >= shortestIntervalMs)) {
      throw new Error("Recurring interval must be at least 10 seconds.");
    }
    return { kind, intervalMs, nextRunAt: timeText(now + intervalMs) };
  }
  const once = { kind: "once" } as const;
  if (runAt === undefined) return { ...once, nextRunAt: timeText(now + shortDelayMs) };
  const time = timeText(Date.parse(runAt));
  return { ...once, runAt: time, nextRunAt: time };
}

/** The next run of a task that the user switches on. */
export function resumedRun(task: Trigger, now: number): string | null {
  const next = laterRun(task, now);
  if (next !== undefined) return next;
  const runAt = Date.parse(task.runAt ?? "");
  return timeText(runAt > now ? runAt : now + shortDelayMs);
}

/**
 * The next run after `now`: null when there is none, nothing for a task that runs once. A time for which the task
 * has run is left out: clocks are set back, and journeys make days longer.
 */
export function laterRun(task: Trigger, now: number): string | null | undefined {
  const { cronExpression, runs = [] } = task;
  if (task.kind === "cron" && cronExpression) {
    const done = new Set(runs.map(({ dueAt }) => dueAt));
    let next = parseCron(cronExpression, now);
    while (next && done.has(dueTime(task, next))) next = parseCron(cronExpression, next);
    return next?.toISOString() ?? null;
  }
  if (task.kind === "interval" && task.intervalMs) return timeText(now + task.intervalMs);
  return undefined;
}

/** What tells one time of a task from all others. */
export function dueTime({ kind, cronExpression }: Trigger, time: Date): string {
  const isByClock = kind === "cron" && isAtFixedHours(cronExpression ?? "");
  // Swedes write "2025-03-01 09:30:00".
  return isByClock ? time.toLocaleString("sv-SE") : time.toISOString();
}

/**
 * The next run of a task that was planned in the time zone `left`. What is to run tomorrow at nine still does, so that
 * nothing runs twice on a day that has become longer. An hour that the journey has left out comes at once.
 */
export function runInOtherZone(task: ScheduledTask, left: string, now: number): string | null {
  const { kind, cronExpression, nextRunAt } = task;
  if (!nextRunAt || kind !== "cron" || !cronExpression) return nextRunAt;
  if (isAtFixedHours(cronExpression)) return timeText(sameOnClock(nextRunAt, left));
  return Date.parse(nextRunAt) <= now ? nextRunAt : (laterRun(task, now) ?? null);
}

/** When the clock shows here what it shows in `zone` at `time`. */
function sameOnClock(time: string, zone: string): number {
  try {
    return Date.parse(new Date(time).toLocaleString("sv-SE", { timeZone: zone }));
  } catch {
    // Nobody knows that zone here.
    return Date.parse(time);
  }
}

/** Node keeps the zone that it found at its start until somebody touches this variable. */
export function currentTimeZone(): string {
  const { TZ } = process.env;
  if (TZ === undefined) delete process.env.TZ;
  else process.env.TZ = TZ;
  return new Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/**
 * The next run of a task whose time was worked out by a clock that has been set back since: without this
 * it could wait for years. It may come one run late.
 */
export function runAfterClockChange(task: ScheduledTask, now: number): string | null {
  const next = laterRun(task, now);
  if (!next || !task.nextRunAt) return task.nextRunAt;
  const latest = task.kind === "cron" ? laterRun(task, Date.parse(next)) : next;
  return latest && task.nextRunAt > latest ? next : task.nextRunAt;
}

function timeText(time: number): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) throw new Error("Invalid run time.");
  return date.toISOString();
}
