import { namesTiming } from "@zundra/gateway/schedule-input";
import {
  type Day,
  localDateTimeText,
  type ScheduleForm,
} from "../facts/schedules/schedule-form.ts";

const numbers = "one two three four five six seven eight nine ten eleven twelve".split(" ");
const weekdays: readonly Day[] = ["sun", "mon", "tue", "wed", "thu", "fri", "sat"];

const dayName = "(?:mon|tues|wednes|thurs|fri|satur|sun)days?";
const day = String.raw`(?<day>every\s+(?:week)?day|daily|weekdays|tomorrow|today|(?:on|every)\s+${dayName}(?:(?:\s*,\s*|\s+and\s+)${dayName})*)`;
const time = String.raw`(?:\s+at)?\s+(?:(?<hour>\d{1,2}|${numbers.join("|")})(?:[:.](?<minute>[0-5]\d))?(?:\s*(?<half>[ap])\.?m\.?|\s+o['’]clock)?|(?<noon>noon))(?![\w:.-]*\d)`;
const atStart = new RegExp(
  String.raw`^${day}(?:${time})?(?=[\s,.:;-]|$)[\s,.:;-]*(?<rest>[^]*)$`,
  "i",
);
const atEnd = new RegExp(String.raw`^(?<rest>[^]+?)[\s,]+${day}(?:${time})?[.!]*$`, "i");

/**
 * What a form can be filled with when nobody could read a line for certain: "every weekday at nine, check the tests".
 * It is only a proposal, which the user sees before anything is saved.
 */
export function understoodTiming(line: string, now = new Date()): Partial<ScheduleForm> {
  const text = line.trim();
  const { groups } = atStart.exec(text) ?? atEnd.exec(text) ?? {};
  if (!groups) return { prompt: text };
  const { day: named = "", rest = "" } = groups;
  const clock = clockOf(groups);
  // Beside another time than the one in the words, the form would propose what nobody wants.
  if (namesTiming(rest, clock ? "cron" : "interval")) return { prompt: text };
  const request = { prompt: rest.trim() };
  const word = named.toLowerCase().replace(/\s+/g, " ");
  if (word === "every weekday" || word === "weekdays") {
    return { ...request, cadence: "weekdays", ...(clock && { time: clock }) };
  }
  if (word === "every day" || word === "daily") {
    return { ...request, cadence: "daily", ...(clock && { time: clock }) };
  }
  if (word === "today" || word === "tomorrow") {
    const date = new Date(now.getFullYear(), now.getMonth(), now.getDate());
    if (word === "tomorrow") date.setDate(date.getDate() + 1);
    const [hour = 9, minutes = 0] = (clock ?? "").split(":").filter(Boolean).map(Number);
    date.setHours(hour, minutes);
    return { ...request, cadence: "once", onceMode: "date", date: localDateTimeText(date) };
  }
  const days = weekdays.filter((name) => word.includes(name));
  return { ...request, cadence: "weekly", days, ...(clock && { time: clock }) };
}

function clockOf({ hour, minute = "00", half, noon }: Record<string, string | undefined>) {
  if (noon) return "12:00";
  if (!hour) return undefined;
  const place = numbers.indexOf(hour.toLowerCase());
  const number = place < 0 ? Number(hour) : place + 1;
  const shift = half?.toLowerCase();
  const whole =
    shift === "p" && number < 12 ? number + 12 : shift === "a" && number === 12 ? 0 : number;
  return whole < 24 ? `${String(whole).padStart(2, "0")}:${minute}` : undefined;
}
