import { type ParsedSchedule, parseScheduleText } from "@zundra/gateway/schedule-input";
import { buildStructuredScheduleSpec } from "@zundra/gateway/schedule-input/structured-input";
import type { ScheduledTask, StructuredScheduleInput } from "@zundra/protocol/records/schedules";
import { textStart } from "@zundra/protocol/values";
import { dateFormat } from "../date-formats.ts";

export type Cadence = NonNullable<StructuredScheduleInput["kind"]>;
export type Day = NonNullable<StructuredScheduleInput["daysOfWeek"]>[number];

/** In the order in which they are offered, with the keys of their texts. */
export const cadences: readonly (readonly [Cadence, string])[] = [
  ["once", "schedule.cadenceOnce"],
  ["daily", "schedule.cadenceDaily"],
  ["weekdays", "schedule.cadenceWeekdays"],
  ["weekly", "schedule.cadenceWeekly"],
  ["interval", "schedule.cadenceInterval"],
  ["cron", "schedule.cadenceCron"],
];

export const days: readonly (readonly [Day, string])[] = [
  ["mon", "schedule.dayMon"],
  ["tue", "schedule.dayTue"],
  ["wed", "schedule.dayWed"],
  ["thu", "schedule.dayThu"],
  ["fri", "schedule.dayFri"],
  ["sat", "schedule.daySat"],
  ["sun", "schedule.daySun"],
];

/** What the form for a schedule holds, as its fields show it. */
export interface ScheduleForm {
  title: string;
  prompt: string;
  /** Nothing until somebody has named or chosen a time: none is ever taken for granted. */
  cadence?: Cadence | undefined;
  /** "HH:MM" */
  time: string;
  days: readonly Day[];
  onceMode: "delay" | "date";
  /** In minutes, as `interval`. */
  delay: string;
  /** "2025-03-01T09:30" on this computer's clock. */
  date: string;
  interval: string;
  cron: string;
}

const minute = 60_000;
const usualCron = "0 9 * * 1-5";

export const emptyForm = (now = Date.now()): ScheduleForm => ({
  title: "",
  prompt: "",
  time: "09:00",
  days: ["mon"],
  onceMode: "delay",
  delay: "15",
  date: localDateTimeText(now + 60 * minute),
  interval: "30",
  cron: usualCron,
});

export const defaultScheduleTitle = (text: string): string =>
  textStart(text.trim().replace(/\s+/g, " "), 60);

const twoDigits = (number: number) => String(number).padStart(2, "0");

export function localDateTimeText(time: Date | number): string {
  const date = new Date(time);
  const day = [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())];
  return `${day.join("-")}T${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

/** "9:5" as "09:05"; nothing for what is no time of a day. */
export function parseTimeText(text: string): string | undefined {
  const [, hour, minutes] = /^\s*(\d{1,2})\s*:\s*(\d{1,2})\s*$/.exec(text) ?? [];
  if (!hour || !minutes || Number(hour) > 23 || Number(minutes) > 59) return undefined;
  return `${twoDigits(Number(hour))}:${twoDigits(Number(minutes))}`;
}

/** A time as rows and notes show it. "" for none. */
export function formatScheduleTime(
  time: string | null | undefined,
  language: string,
  now = Date.now(),
): string {
  const date = new Date(time ?? "");
  if (Number.isNaN(date.getTime())) return "";
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return dateFormat(language, isThisYear ? "run" : "far run", {
    ...(!isThisYear && { year: "numeric" }),
    month: "short",
    day: "numeric",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).format(date);
}

type Timed = Pick<ScheduledTask, "kind"> &
  Partial<
    Pick<
      ScheduledTask,
      "title" | "prompt" | "userRequest" | "runAt" | "nextRunAt" | "intervalMs" | "cronExpression"
    >
  > & { delayMs?: number };

/** The form for changing a task, or for what was read from a line. */
export function scheduleFormFromTask(task: Timed | ParsedSchedule): ScheduleForm {
  const {
    kind,
    userRequest,
    prompt = "",
    title = "",
    runAt,
    nextRunAt,
    delayMs,
    intervalMs = 30 * minute,
    cronExpression = usualCron,
  }: Timed = task;
  const request = userRequest ?? prompt;
  const form: ScheduleForm = {
    ...emptyForm(),
    prompt: request,
    title: title === defaultScheduleTitle(request) ? "" : title,
    cadence: kind,
  };
  if (kind === "interval") return { ...form, interval: String(intervalMs / minute) };
  if (kind === "cron") return { ...form, ...cronFields(cronExpression) };
  if (delayMs) return { ...form, delay: String(delayMs / minute) };
  const date = [runAt, nextRunAt].map((time) => Date.parse(time ?? "")).find((time) => time > 0);
  return { ...form, onceMode: "date", ...(date && { date: localDateTimeText(date) }) };
}

const cronDays: readonly Day[] = ["sun", "mon", "tue", "wed", "thu", "fri", "sat", "sun"];

/** An expression that the form can say in its own fields is shown in them. */
function cronFields(cron: string): Partial<ScheduleForm> {
  const [minutes = "", hour = "", dayOfMonth, month, weekday = ""] = cron.trim().split(/\s+/);
  const isDaily = [minutes, hour].every((part) => /^\d{1,2}$/.test(part)) && dayOfMonth === "*";
  if (isDaily && month === "*") {
    const time = `${twoDigits(Number(hour))}:${twoDigits(Number(minutes))}`;
    if (weekday === "*") return { cadence: "daily", time };
    if (weekday === "1-5") return { cadence: "weekdays", time };
    if (/^[0-7](?:,[0-7])*$/.test(weekday)) {
      const named = weekday.split(",").flatMap((number) => cronDays[Number(number)] ?? []);
      return { cadence: "weekly", time, days: [...new Set(named)] };
    }
  }
  return { cadence: "cron", cron };
}

export function structuredScheduleFromForm(form: ScheduleForm): StructuredScheduleInput {
  const { cadence: kind, prompt, title } = form;
  return {
    prompt: prompt.trim(),
    title: title.trim() || defaultScheduleTitle(prompt),
    ...(kind && { kind, ...timingOf(kind, form) }),
  };
}

function timingOf(cadence: Cadence, form: ScheduleForm): StructuredScheduleInput {
  const { time: timeOfDay, days: daysOfWeek, date, onceMode, delay, interval, cron } = form;
  if (cadence === "interval") return { intervalMinutes: Number(interval) };
  if (cadence === "cron") return { cronExpression: cron.trim() };
  if (cadence === "weekly") return { timeOfDay, daysOfWeek: [...daysOfWeek] };
  if (cadence !== "once") return { timeOfDay };
  if (onceMode === "delay") return { delayMinutes: Number(delay) };
  const runAt = new Date(date);
  return Number.isNaN(runAt.getTime()) ? {} : { runAt: runAt.toISOString() };
}

export function structuredScheduleFromParse(
  parse: ParsedSchedule,
  title = "",
): StructuredScheduleInput {
  const { kind, prompt, scheduleText } = parse;
  const common = {
    kind,
    prompt,
    scheduleText,
    title: title.trim() || defaultScheduleTitle(prompt),
  };
  if (parse.kind === "interval") return { ...common, intervalMinutes: parse.intervalMs / minute };
  if (parse.kind === "cron") return { ...common, cronExpression: parse.cronExpression };
  return parse.delayMs
    ? { ...common, delayMinutes: parse.delayMs / minute }
    : { ...common, runAt: parse.runAt };
}

/** Whether the user has changed when the task runs. */
export function scheduleTimingChanged(before: ScheduleForm, now: ScheduleForm): boolean {
  const timing = ({ cadence, onceMode, ...form }: ScheduleForm): unknown => [
    cadence,
    cadence && timingOf(cadence, { ...form, onceMode, days: form.days.toSorted() }),
  ];
  return JSON.stringify(timing(before)) !== JSON.stringify(timing(now));
}

/** What the user has changed of a task. The rest may have been changed meanwhile, in another window or by an agent. */
export function changesOf(before: ScheduleForm, now: ScheduleForm): StructuredScheduleInput {
  const { prompt, title, ...timing } = structuredScheduleFromForm(now);
  return {
    ...(now.prompt.trim() !== before.prompt.trim() && { prompt }),
    ...(now.title.trim() !== before.title.trim() && { title }),
    ...(scheduleTimingChanged(before, now) && timing),
  };
}

const atLeast = (minutes: string, seconds: number) =>
  minutes.trim() !== "" && Number.isFinite(Number(minutes)) && Number(minutes) * 60 >= seconds;

/** The main process is asked only for what it can do. */
export function isScheduleFormValid(form: ScheduleForm, isTimingNew: boolean): boolean {
  const { cadence, cron, interval, delay, date, onceMode } = form;
  if (!cadence) return false;
  if (cadence === "weekly") return form.days.length > 0;
  if (cadence === "interval") return atLeast(interval, 10);
  if (cadence === "cron") return cron.trim() !== "";
  if (cadence !== "once") return true;
  if (onceMode === "delay") return atLeast(delay, 5);
  const time = new Date(date).getTime();
  return isTimingNew ? time > Date.now() : !Number.isNaN(time);
}

/** When a schedule would run first; nothing while it can't be told. */
export function firstRunOf(form: ScheduleForm): string | undefined {
  try {
    return buildStructuredScheduleSpec(structuredScheduleFromForm(form)).nextRunAt;
  } catch {
    return undefined;
  }
}

export type DetectedTiming = ParsedSchedule | "invalid" | undefined;

/** Nobody writes so much into one line; longer texts are tasks. */
const longestLine = 2000;

/** The timing that the user has written into the request. */
export function detectTiming(request: string): DetectedTiming {
  if (request.length > longestLine) return undefined;
  try {
    return parseScheduleText(request);
  } catch {
    return "invalid";
  }
}
