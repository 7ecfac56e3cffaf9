import { markedChineseTime } from "./clock-times.ts";
import { parseCron } from "./cron.ts";

interface Timing {
  /** What the timing chip shows. */
  scheduleText: string;
  /** Times are ISO 8601 texts in UTC. */
  nextRunAt: string;
  /** What is to be done; may be empty. */
  prompt: string;
}

/** What a line such as "in 15m check tests" asks for. */
export type ParsedSchedule = Timing &
  (
    | { kind: "once"; runAt: string; delayMs?: number }
    | { kind: "interval"; intervalMs: number }
    | { kind: "cron"; cronExpression: string }
  );

/** Reads one way of saying a time; nothing when `text` doesn't say it that way. */
export type Rule = (text: string, now: number) => ParsedSchedule | undefined;

export type Groups = Record<string, string | undefined>;

/** More of the timing, which would be lost: "every day at 9", "at 5pm tomorrow", "2天后上午9点". */
const moreOfTiming = new RegExp(
  String.raw`^(?:(?:at|and|or)\s+\d|(?:today|tomorrow|tonight)(?!['’\w])|` +
    String.raw`(?:on|every)\s+(?:day|week|month|(?:mon|tues|wednes|thurs|fri|satur|sun|week)days?|` +
    String.raw`weekends?)(?!\w)|(?:[和或]\s*)?${markedChineseTime})`,
  "i",
);

/** What `pattern` names at the beginning of `text`, and what is left behind it. */
export function matchStart(
  pattern: RegExp,
  text: string,
): { groups: Groups; rest: string } | undefined {
  const match = pattern.exec(text);
  const rest = text.slice(match?.[0].length);
  if (!match || moreOfTiming.test(cleanSchedulePrompt(rest))) return undefined;
  return { groups: match.groups ?? {}, rest };
}

/** Cuts the blanks and marks between a timing and what is to be done. */
export function cleanSchedulePrompt(text: string): string {
  return text.replace(/^[\s,，:：;；-]+/, "").trimEnd();
}

export function onCron(
  cronExpression: string,
  scheduleText: string,
  rest: string,
  now: number,
): ParsedSchedule | undefined {
  const next = parseCron(cronExpression, now);
  if (!next) return undefined;
  const prompt = cleanSchedulePrompt(rest);
  return { kind: "cron", scheduleText, cronExpression, nextRunAt: next.toISOString(), prompt };
}

export function onceAt(time: number, scheduleText: string, rest: string): ParsedSchedule {
  const runAt = new Date(time).toISOString();
  return { kind: "once", scheduleText, runAt, nextRunAt: runAt, prompt: cleanSchedulePrompt(rest) };
}

const shortestDelay = 5000;
const shortestInterval = 10_000;

export function onceAfter(
  delay: number,
  scheduleText: string,
  rest: string,
  now: number,
): ParsedSchedule | undefined {
  const delayMs = Math.round(delay);
  if (delayMs < shortestDelay) return undefined;
  return { ...onceAt(now + delayMs, scheduleText, rest), delayMs } as ParsedSchedule;
}

export function every(
  interval: number,
  scheduleText: string,
  rest: string,
  now: number,
): ParsedSchedule | undefined {
  const intervalMs = Math.round(interval);
  if (intervalMs < shortestInterval) return undefined;
  const nextRunAt = new Date(now + intervalMs).toISOString();
  return {
    kind: "interval",
    scheduleText,
    intervalMs,
    nextRunAt,
    prompt: cleanSchedulePrompt(rest),
  };
}
