import { isRecord } from "@zundra/protocol/values";

const moment = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(Z|[+-]\d\d:\d\d)?$/;

function startOf(time: unknown): number {
  const { date, dateTime, timeZone } = isRecord(time) ? time : {};
  if (typeof date === "string") return dateTime === undefined ? Date.parse(date) : Number.NaN;
  const [text = "", zone] = moment.exec(String(dateTime)) ?? [];
  return zone || timeZone ? Date.parse(text) : Number.NaN;
}

/** Whether the calendar takes an event: one with both its ends, in their order, and in a time zone. */
export function isCalendarEvent(body: unknown): boolean {
  const { start, end } = isRecord(body) ? body : {};
  const isAlike = isRecord(start) && isRecord(end) && "date" in start === "date" in end;
  return isAlike && startOf(start) < startOf(end);
}
