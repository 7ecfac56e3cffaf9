type Unit =
  "millisecond" | "second" | "minute" | "hour" | "day" | "week" | "month" | "quarter" | "year";

const lengths: Partial<Record<Unit, number>> = {
  millisecond: 1,
  second: 1_000,
  minute: 60_000,
  hour: 3_600_000,
};
const days: Partial<Record<Unit, number>> = { day: 1, week: 7 };
const months: Partial<Record<Unit, number>> = { month: 1, quarter: 3, year: 12 };

const clock = { hour: "2-digit", minute: "2-digit" } as const;
const day = { day: "numeric", month: "short" } as const;
const forms: Record<Unit | "datetime", Intl.DateTimeFormatOptions> = {
  datetime: { ...day, year: "numeric", ...clock },
  millisecond: { ...clock, second: "2-digit", fractionalSecondDigits: 3 },
  second: { ...clock, second: "2-digit" },
  minute: clock,
  hour: clock,
  day,
  week: day,
  month: { month: "short", year: "numeric" },
  quarter: { month: "short", year: "numeric" },
  year: { year: "numeric" },
};

/** Days without a time are days here, wherever that is. */
function parse(value: unknown): number | null {
  if (value === null || value === undefined || value === "") return null;
  const isDay = typeof value === "string" && /^\d{4}-\d\d-\d\d$/.test(value);
  const time = new Date(isDay ? `${value}T00:00` : (value as string | number)).getTime();
  return Number.isNaN(time) ? null : time;
}

function add(time: number, amount: number, unit: Unit): number {
  const length = lengths[unit];
  if (length !== undefined) return time + amount * length;
  const date = new Date(time);
  const { [unit]: count } = days;
  if (count !== undefined) date.setDate(date.getDate() + amount * count);
  else date.setMonth(date.getMonth() + amount * (months[unit] ?? 1));
  return date.getTime();
}

function startOf(time: number, unit: Unit | "isoWeek", weekday = 1): number {
  const date = new Date(time);
  if (unit === "isoWeek" || unit === "week") {
    date.setHours(0, 0, 0, 0);
    date.setDate(date.getDate() - ((date.getDay() - weekday + 7) % 7));
    return date.getTime();
  }
  if (unit === "hour") return date.setMinutes(0, 0, 0);
  const length = lengths[unit];
  if (length !== undefined) return Math.floor(time / length) * length;
  date.setHours(0, 0, 0, 0);
  const count = months[unit];
  if (count !== undefined) date.setMonth(date.getMonth() - (date.getMonth() % count), 1);
  return date.getTime();
}

function diff(to: number, from: number, unit: Unit): number {
  const length = lengths[unit];
  if (length !== undefined) return (to - from) / length;
  const { [unit]: count } = days;
  if (count !== undefined) return (to - from) / (count * 86_400_000);
  const [end, start] = [new Date(to), new Date(from)];
  const between =
    (end.getFullYear() - start.getFullYear()) * 12 + end.getMonth() - start.getMonth();
  return between / (months[unit] ?? 1);
}

/** How Chart.js reads and writes times: it brings nothing of its own for that. */
export const chartDates = {
  formats: () => Object.fromEntries(Object.keys(forms).map((unit) => [unit, unit])),
  parse,
  format: (time: number, unit: string) =>
    new Intl.DateTimeFormat(undefined, forms[unit as Unit] ?? forms.datetime).format(time),
  add,
  diff,
  startOf,
  endOf: (time: number, unit: Unit) => add(startOf(time, unit), 1, unit) - 1,
};
