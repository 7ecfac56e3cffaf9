import { dateFormat } from "../../facts/date-formats.ts";
import { documentLanguage } from "../../store/page/language-preference.ts";
import { formatUnitShort } from "../../store/page/unit-text.ts";

/** A moment, as short as it can be told, and in full. */
export interface TurnTime {
  /** ISO */
  dateTime: string;
  short: string;
  full: string;
}

/** In the page's language. Each form has its name. */
export const formatDate = (date: Date, name: string, options: Intl.DateTimeFormatOptions): string =>
  dateFormat(documentLanguage(), name, options).format(date);

const clock = { hour: "2-digit", minute: "2-digit", hourCycle: "h23" } as const;

/** A date without its time, as a number that counts days. */
export const dayOf = (date: Date) =>
  Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / (24 * 60 * 60 * 1000);

/** Hours and minutes alone. */
export function formatClockTime(value: string | undefined): string {
  const date = new Date(value || Number.NaN);
  return Number.isNaN(date.getTime()) ? "" : formatDate(date, "clock", clock);
}

export function formatTurnTime(value: string | undefined, now = new Date()): TurnTime | undefined {
  const date = new Date(value || Number.NaN);
  if (Number.isNaN(date.getTime())) return undefined;
  const time = formatDate(date, "clock", clock);
  const day = shownDay(date, now);
  return {
    dateTime: date.toISOString(),
    short: day ? day + time : time,
    full: `${formatDate(date, "full", fullFormat)} ${zoneName(date)}`.trim(),
  };
}

const fullFormat = {
  year: "numeric",
  month: "long",
  day: "numeric",
  hour: "2-digit",
  minute: "2-digit",
  second: "2-digit",
  hourCycle: "h23",
} as const;

const zoneNames = new Map<string, string>();

/** Finding it takes longer than all the rest, and it changes twice a year. */
function zoneName(date: Date): string {
  const language = documentLanguage();
  const key = `${language} ${date.getTimezoneOffset()}`;
  const known = zoneNames.get(key);
  if (known !== undefined) return known;
  const parts = new Intl.DateTimeFormat(language, { timeZoneName: "short" }).formatToParts(date);
  const name = parts.find(({ type }) => type === "timeZoneName")?.value ?? "";
  zoneNames.set(key, name);
  return name;
}

/** What stands before the time of another day. */
function shownDay(date: Date, now: Date): string {
  const distance = dayOf(now) - dayOf(date);
  if (distance === 0) return "";
  if (distance === 1) return `${yesterday()} `;
  if (distance > 1 && distance < 7) return `${formatDate(date, "weekday", { weekday: "short" })} `;
  const isThisYear = date.getFullYear() === now.getFullYear();
  const day = { month: "short", day: "numeric" } as const;
  return isThisYear
    ? `${formatDate(date, "day", day)}, `
    : `${formatDate(date, "date", { year: "numeric", ...day })}, `;
}

function yesterday(): string {
  const language = documentLanguage();
  const word = new Intl.RelativeTimeFormat(language, { numeric: "auto" }).format(-1, "day");
  const [first = ""] = word;
  return first.toLocaleUpperCase(language) + word.slice(first.length);
}

/** How long something took, or takes until `now`: "1m 12s". */
export function durationParts(
  start: string | undefined,
  end: string | undefined,
  now = Date.now(),
): string | undefined {
  const from = Date.parse(start ?? "");
  const to = end === undefined ? now : Date.parse(end);
  if (!(to >= from)) return undefined;
  const seconds = Math.floor((to - from) / 1000);
  if (seconds === 0) return `<${formatUnitShort(1, "second")}`;
  const parts = [
    [Math.floor(seconds / 3600), "hour"],
    [Math.floor(seconds / 60) % 60, "minute"],
    [seconds % 60, "second"],
  ] as const;
  return parts
    .filter(([value]) => value > 0)
    .map(([value, unit]) => formatUnitShort(value, unit))
    .join(" ");
}
