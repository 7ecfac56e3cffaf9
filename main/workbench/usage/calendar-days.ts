const quarterHour = 900_000;
const dayLength = 86_400_000;

/** Makes a function that gives the date, such as "2025-03-01", on which a time falls in a time zone. */
export function daysIn(timeZone: string): (time: string | number) => string {
  // Swedes write dates like ISO 8601.
  const format = new Intl.DateTimeFormat("sv-SE", { timeZone, dateStyle: "short" });
  const days = new Map<number, string>();
  return (time) => {
    // Every zone is whole quarters of an hour away from UTC, so a day never changes within one.
    const quarter = Math.floor(new Date(time).getTime() / quarterHour);
    const day = days.get(quarter) ?? format.format(quarter * quarterHour).padStart(10, "0");
    days.set(quarter, day);
    return day;
  };
}

/** Counts days, so that dates can be compared and added to. */
export function dayNumber(date: string): number {
  return Date.parse(`${date}T00:00:00Z`) / dayLength;
}

export function dateOfDay(number: number): string {
  return new Date(number * dayLength).toISOString().slice(0, 10);
}

export function isCalendarDate(value: unknown): value is string {
  if (typeof value !== "string" || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false;
  const number = dayNumber(value);
  return !Number.isNaN(number) && dateOfDay(number) === value;
}

/** The longest row of days without a gap. */
export function longestStreak(days: Iterable<string>): number {
  const numbers = new Set(Array.from(days, dayNumber));
  const starts = [...numbers].filter((number) => !numbers.has(number - 1));
  return Math.max(0, ...starts.map((start) => streakFrom(numbers, start, 1)));
}

/** The row of days that ends today, or yesterday while nothing has happened today. */
export function currentStreak(days: Iterable<string>, today: string): number {
  const numbers = new Set(Array.from(days, dayNumber));
  const last = dayNumber(today);
  return streakFrom(numbers, numbers.has(last) ? last : last - 1, -1);
}

function streakFrom(numbers: ReadonlySet<number>, start: number, step: 1 | -1): number {
  let number = start;
  while (numbers.has(number)) number += step;
  return Math.abs(number - start);
}
