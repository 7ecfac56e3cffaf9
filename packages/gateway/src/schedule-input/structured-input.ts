import type { StructuredScheduleInput } from "@zundra/protocol/records/schedules";
import { trimmedText } from "@zundra/protocol/values";
import { every, onceAfter, onceAt, onCron } from "./schedule.ts";
import type { ParsedSchedule } from "./schedule.ts";

/** What a schedule is to do, and when. */
export type ScheduleSpec = ParsedSchedule;

/** The part of a form that tells when. */
export type ScheduleTiming = Pick<
  StructuredScheduleInput,
  | "kind"
  | "delayMinutes"
  | "intervalMinutes"
  | "timeOfDay"
  | "daysOfWeek"
  | "runAt"
  | "cronExpression"
>;

const minute = 60_000;
/** The last time that a date can hold. */
const lastTime = 8.64e15;
const weekdays = ["monday", "tuesday", "wednesday", "thursday", "friday", "saturday", "sunday"];

const shortNames = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"];

/**
 * Turns the fields of a form, or of a tool call, into a schedule. They come as they were sent; what
 * doesn't make a schedule fails with one sentence for the user.
 */
export function buildStructuredScheduleSpec(
  input: ScheduleTiming & Pick<StructuredScheduleInput, "prompt" | "scheduleText">,
  time: Date | number = Date.now(),
): ScheduleSpec {
  const schedule = timed(input, Number(time));
  const scheduleText = trimmedText(input.scheduleText) || schedule.scheduleText;
  return { ...schedule, scheduleText, prompt: trimmedText(input.prompt) };
}

function timed(input: ScheduleTiming, now: number): ParsedSchedule {
  switch (input.kind ?? impliedKind(input)) {
    case "once":
      return input.delayMinutes === undefined
        ? at(input.runAt, now)
        : after(input.delayMinutes, now);
    case "interval":
      return repeated(input.intervalMinutes, now);
    case "daily":
      return daily(input.timeOfDay, "*", "Daily at", now);
    case "weekdays":
      return daily(input.timeOfDay, "1-5", "Weekdays ·", now);
    case "weekly":
      return weekly(input.timeOfDay, input.daysOfWeek, now);
    case "cron":
      return onExpression(input.cronExpression, now);
    default:
      throw new Error("Choose when the task runs.");
  }
}

/** For whoever changes one field of a schedule, or calls the tool without a kind. */
function impliedKind(input: ScheduleTiming): StructuredScheduleInput["kind"] {
  if (input.cronExpression !== undefined) return "cron";
  if (input.intervalMinutes !== undefined) return "interval";
  if (input.daysOfWeek !== undefined) return "weekly";
  if (input.timeOfDay !== undefined) return "daily";
  return "once";
}

function after(minutes: unknown, now: number): ParsedSchedule {
  const delay = milliseconds(minutes, now);
  const schedule = delay && onceAfter(delay, `In ${spanText(delay)}`, "", now);
  return schedule || refuse("Choose a delay of at least 5 seconds.");
}

function repeated(minutes: unknown, now: number): ParsedSchedule {
  const interval = milliseconds(minutes, now);
  const schedule = interval && every(interval, `Every ${spanText(interval)}`, "", now);
  return schedule || refuse("Recurring interval must be at least 10 seconds.");
}

function at(runAt: unknown, now: number): ParsedSchedule {
  const text = trimmedText(runAt);
  const time = Date.parse(text);
  if (Number.isNaN(time) || !tellsTime(text)) refuse("Choose a date and time for this task.");
  if (time <= now) refuse("Choose a time in the future.");
  // Swedes write "2025-03-01 09:30:00".
  const localTime = new Date(time).toLocaleString("sv-SE").slice(0, 16);
  return onceAt(time, `At ${localTime}`, "");
}

/** Of the 30th of February a date would make the 2nd of March, and of a day alone its midnight in London. */
function tellsTime(text: string): boolean {
  const [day = ""] = /^\d{4}-\d\d-\d\d/.exec(text) ?? [];
  const date = new Date(day);
  const isDay = !Number.isNaN(date.getTime()) && date.toISOString().startsWith(day);
  return !day || (isDay && text !== day);
}

function daily(timeOfDay: unknown, days: string, label: string, now: number): ParsedSchedule {
  const [, hour, minutes] = /^([01]?\d|2[0-3]):([0-5]\d)$/.exec(trimmedText(timeOfDay)) ?? [];
  if (!hour || !minutes) return refuse("Choose a time of day, such as 09:00.");
  const text = `${label} ${hour.padStart(2, "0")}:${minutes}`;
  const expression = `${Number(minutes)} ${Number(hour)} * * ${days}`;
  return onExpression(expression, now, text);
}

function weekly(timeOfDay: unknown, days: unknown, now: number): ParsedSchedule {
  const chosen = [...new Set(namesIn(days).map(weekdayNumber))].toSorted((a, b) => a - b);
  if (chosen.length === 0) refuse("Choose at least one day of the week.");
  const label = chosen.map((day) => shortNames[day - 1]).join(", ");
  return daily(timeOfDay, chosen.join(","), label, now);
}

/** Agents write them as a list, or as one text. */
const namesIn = (days: unknown): string[] =>
  [days].flat().flatMap((day) =>
    trimmedText(day)
      .split(/[\s,]+/)
      .filter(Boolean),
  );

/** "Wednesday", "wed" and "weds" are the third. */
function weekdayNumber(name: string): number {
  const start = name.toLowerCase().replace(/s?\.?$/, "");
  const index = start.length < 3 ? -1 : weekdays.findIndex((day) => day.startsWith(start));
  return index < 0
    ? refuse("Name the days of the week as mon, tue, wed, thu, fri, sat, sun.")
    : index + 1;
}

function onExpression(value: unknown, now: number, text?: string): ParsedSchedule {
  const expression = trimmedText(value);
  if (!expression) refuse("Cron schedule requires a 5-field cron expression.");
  return (
    onCron(expression, text ?? `Cron (${expression})`, "", now) ??
    refuse("Invalid 5-field cron expression.")
  );
}

/** Nothing for what is no number, or leads beyond all dates. */
function milliseconds(minutes: unknown, now: number): number | undefined {
  if (typeof minutes !== "number") return undefined;
  const duration = Math.round(minutes * minute);
  return now + duration <= lastTime ? duration : undefined;
}

const units = [
  ["d", 1440 * minute],
  ["h", 60 * minute],
  ["m", minute],
] as const;

/** "2h" for two hours, "90s" for a minute and a half. */
function spanText(duration: number): string {
  const unit = units.find(([, length]) => duration % length === 0);
  return unit ? `${duration / unit[1]}${unit[0]}` : `${duration / 1000}s`;
}

function refuse(message: string): never {
  throw new Error(message);
}
