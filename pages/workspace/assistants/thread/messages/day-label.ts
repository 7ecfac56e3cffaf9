import type { Translate } from "@zundra/localization/strings";
import { dayOf, formatClockTime, formatDate } from "../../../kit/time/turn-time.ts";

const dateOf = (time: string | undefined): Date | undefined => {
  const date = new Date(time || Number.NaN);
  return Number.isNaN(date.getTime()) ? undefined : date;
};

/** Messages of two days have a line between them that names the second one. */
export function isNewDay(time: string, previous: string | undefined): boolean {
  const [date, before] = [dateOf(time), dateOf(previous)];
  return date !== undefined && (!before || dayOf(date) !== dayOf(before));
}

export function assistantDayLabel(
  time: string | undefined,
  t: Translate,
  now = new Date(),
): string {
  const date = dateOf(time);
  if (!date) return "";
  const distance = dayOf(now) - dayOf(date);
  if (distance === 0) return t("assistants.im.today");
  if (distance === 1) return t("assistants.im.yesterday");
  if (distance > 1 && distance < 7) return formatDate(date, "long weekday", { weekday: "long" });
  const day = { month: "short", day: "numeric" } as const;
  return date.getFullYear() === now.getFullYear()
    ? formatDate(date, "day", day)
    : formatDate(date, "date", { year: "numeric", ...day });
}

/** The time of what happened today, else its day. */
export const dayOrTime = (time: string, t: Translate, now = new Date()): string =>
  isNewDay(time, now.toISOString()) ? assistantDayLabel(time, t, now) : formatClockTime(time);
