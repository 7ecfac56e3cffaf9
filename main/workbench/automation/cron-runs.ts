import { parseCron, parseCronField } from "@zundra/gateway/schedule-input";

const hour = 3_600_000;

/**
 * The next run of a cron expression after `now`. What is to run at a fixed hour runs once a day, also in the
 * nights in which the clock shows an hour twice or leaves one out.
 */
export function nextCronRun(expression: string, now: number): string | undefined {
  const next = parseCron(expression, now);
  const isForEveryHour = /^\s*\S+\s+\*/.test(expression);
  if (!next || isForEveryHour) return next?.toISOString();
  const missed = runForSkippedHour(expression, now, next.getTime());
  if (missed !== undefined) return new Date(missed).toISOString();
  return isShownAgain(next) ? nextCronRun(expression, next.getTime()) : next.toISOString();
}

/** In spring, the moment to which the clock jumps over an hour in which there was a run. */
function runForSkippedHour(expression: string, now: number, end: number): number | undefined {
  const [, hours = "", ...days] = expression.trim().split(/\s+/);
  for (let time = Math.floor(now / hour + 1) * hour; time < end; time += hour) {
    const skipped = (new Date(time - hour).getHours() + 1) % 24;
    const shown = new Date(time).getHours();
    const isSkipped = shown === (skipped + 1) % 24;
    if (!isSkipped || !parseCronField(hours, 0, 23)?.has(skipped)) continue;
    const run = Number(parseCron([0, shown, ...days].join(" "), time - hour));
    if (run > now && run <= time) return run;
  }
  return undefined;
}

/** Whether the clock shows this time for the second time, as it does for an hour in autumn. */
function isShownAgain(date: Date): boolean {
  const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()];
  return new Date(year, month, day, date.getHours(), date.getMinutes()) < date;
}
