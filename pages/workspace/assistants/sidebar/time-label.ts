import type { Translate } from "@zundra/localization/strings";
import { dayOf, formatClockTime, formatDate } from "../../kit/time/turn-time.ts";

const day = 86_400_000;

/** When somebody last said something, as short as a row of the sidebar needs it. */
export function assistantTimeLabel(
  time: string | undefined,
  t: Translate,
  now = new Date(),
): string {
  const date = new Date(time || Number.NaN);
  if (Number.isNaN(date.getTime())) return "";
  const distance = dayOf(now) - dayOf(date);
  if (distance === 0) return formatClockTime(time);
  if (distance === 1) return t("assistants.im.yesterday");
  const age = Math.floor((now.getTime() - date.getTime()) / day);
  if (age >= 0 && age < 7) return formatDate(date, "short weekday", { weekday: "short" });
  return date.getFullYear() === now.getFullYear()
    ? formatDate(date, "day", { month: "short", day: "numeric" })
    : formatDate(date, "short date", { year: "2-digit", month: "numeric", day: "numeric" });
}
