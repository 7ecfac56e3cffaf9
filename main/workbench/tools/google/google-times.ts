import { WorkspaceError } from "./google-workspace-api.ts";

/** A whole day, or a moment, as Google's calendar has them. */
export type GoogleTime = { date: string } | { dateTime: string };

const two = (value: number) => String(value).padStart(2, "0");

const dayOf = (time: Date) =>
  `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;

/** With this computer's distance from Greenwich: Google refuses a time without one. */
export function momentOf(time: Date): GoogleTime & { dateTime: string } {
  const offset = -time.getTimezoneOffset();
  const [hours, minutes] = [Math.floor(Math.abs(offset) / 60), Math.abs(offset) % 60];
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join(":");
  const zone = `${offset < 0 ? "-" : "+"}${two(hours)}:${two(minutes)}`;
  return { dateTime: `${dayOf(time)}T${clock}${zone}` };
}

/** What an agent has written as a time, such as "2027-03-01" or "2027-03-01T09:00", which is one here. */
export function readTime(text: string): GoogleTime {
  const [day = ""] = /^\d{4}-\d\d-\d\d/.exec(text) ?? [];
  const date = new Date(day);
  const time = new Date(text);
  const isDay = !Number.isNaN(date.getTime()) && date.toISOString().startsWith(day);
  if (!day || !isDay || Number.isNaN(time.getTime())) {
    throw new WorkspaceError("Give times as in 2027-03-01T09:00, and whole days as 2027-03-01.");
  }
  return text === day ? { date: day } : momentOf(time);
}

/** When it begins. Days begin at midnight here. */
export const startOf = (time: GoogleTime): Date =>
  new Date("date" in time ? `${time.date}T00:00` : time.dateTime);

/** The same so many days later. */
export function daysLater(time: Date, days: number): Date {
  const later = new Date(time);
  later.setDate(later.getDate() + days);
  return later;
}

/** The day in which it lies here. */
export const dateOf = (time: GoogleTime): string =>
  "date" in time ? time.date : dayOf(new Date(time.dateTime));

export const textOfTime = (time: GoogleTime): string =>
  "date" in time ? time.date : time.dateTime;
