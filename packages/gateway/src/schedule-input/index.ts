import { clockRules } from "./clock-rules.ts";
import { losesTiming } from "./lost-timing.ts";
import { onCron } from "./schedule.ts";
import type { ParsedSchedule, Rule } from "./schedule.ts";
import { spanRules } from "./span-rules.ts";

export { parseCountWord, scheduleUnitMs } from "./counts.ts";
export { isAtFixedHours, parseCron, parseCronField } from "./cron.ts";
export { namesTiming } from "./lost-timing.ts";
export { cleanSchedulePrompt } from "./schedule.ts";
export type { ParsedSchedule } from "./schedule.ts";

const leadingCron: Rule = (text, now) => {
  const expression = /^(?:[\d*/,-]+\s+){4}[\d*/,-]+(?=\s|$)/.exec(text)?.[0];
  return expression === undefined
    ? undefined
    : onCron(expression, `Cron (${expression})`, text.slice(expression.length), now);
};

const rules: readonly Rule[] = [leadingCron, ...clockRules, ...spanRules];

/**
 * Splits a line such as "in 15m check tests", "每30分钟检查构建" or "0 9 * * 1-5 summarise the inbox" into
 * when and what. Clock times are those of this computer. Nothing when the line tells no time, or more than can be kept;
 * throws when the time lies beyond what a date can hold.
 */
export function parseScheduleText(
  text: string,
  time: Date | number = Date.now(),
): ParsedSchedule | undefined {
  const line = text.trim();
  const now = Number(time);
  for (const rule of rules) {
    const schedule = rule(line, now);
    if (schedule) return losesTiming(schedule) ? undefined : schedule;
  }
  return undefined;
}

/** The same, but nothing for a line that only tells when. */
export function parseScheduleWithPrompt(
  text: string,
  time: Date | number = Date.now(),
): ParsedSchedule | undefined {
  const schedule = parseScheduleText(text, time);
  return schedule?.prompt ? schedule : undefined;
}
