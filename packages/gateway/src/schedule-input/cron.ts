const minute = 60_000;
const day = 86_400_000;
/** From one leap day to the next, over a year such as 2100. */
const searchedDays = 8 * 366;

// The values that a field such as "*", "5", "1-5", "*/15" or "5/15,30" stands for; nothing when it
// can't be read.
export function parseCronField(
  field: string,
  minimum: number,
  maximum: number,
): Set<number> | undefined {
  const values = new Set<number>();
  for (const part of new Set(field.split(","))) {
    const range = partRange(part.trim(), minimum, maximum);
    if (!range) return undefined;
    for (let value = range.start; value <= range.end; value += range.step) values.add(value);
  }
  return values;
}

function partRange(part: string, minimum: number, maximum: number) {
  const match = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/.exec(part);
  if (!match) return undefined;
  const start = match[1] ? Number(match[1]) : minimum;
  const step = match[3] ? Number(match[3]) : 1;
  const isSingle = match[1] && !match[2] && !match[3];
  const end = match[2] ? Number(match[2]) : isSingle ? start : maximum;
  const isValid = step >= 1 && minimum <= start && start <= end && end <= maximum;
  return isValid ? { start, end, step } : undefined;
}

/** Whether the clock showed this time before, as it does for an hour in autumn. */
function isShownAgain(date: Date): boolean {
  const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()];
  return new Date(year, month, day, date.getHours(), date.getMinutes()) < date;
}

const minutesShown = (date: Date) => date.getHours() * 60 + date.getMinutes();

/** Whether the clock has just left out one of these times, as it does in spring: for an hour, somewhere for half of one. */
function hasJustSkipped(
  hours: ReadonlySet<number>,
  minutes: ReadonlySet<number>,
  date: Date,
): boolean {
  const expected = minutesShown(new Date(date.getTime() - minute)) + 1;
  const left = (minutesShown(date) - expected + 1440) % 1440;
  // More is a clock that was set back.
  if (left > 120) return false;
  return Array.from({ length: left }, (_, place) => (expected + place) % 1440).some(
    (time) => hours.has(Math.floor(time / 60)) && minutes.has(time % 60),
  );
}

/** Such a run belongs to what the clock shows. Others come as often as hours really pass. */
export function isAtFixedHours(expression: string): boolean {
  return !/^\s*\S+\s+\*/.test(expression);
}

/**
 * The first run of a five-field expression after the minute of `time`, in local time, within eight years.
 * A run at a fixed hour comes once, also in the night in which the clock shows that hour twice, and in the
 * one in which it leaves the hour out: then right after it.
 */
export function parseCron(expression: string, time: Date | number): Date | undefined {
  const fields = expression.trim().split(/\s+/);
  const [minuteField = "", hourField = "", dayField = "", monthField = "", weekdayField = ""] =
    fields;
  const minutes = parseCronField(minuteField, 0, 59);
  const hours = parseCronField(hourField, 0, 23);
  const days = parseCronField(dayField, 1, 31);
  const months = parseCronField(monthField, 1, 12);
  const weekdays = parseCronField(weekdayField, 0, 7);
  if (fields.length !== 5 || !minutes || !hours || !days || !months || !weekdays) return undefined;
  if (weekdays.has(7)) weekdays.add(0);

  const isRunDay = (date: Date) => {
    const dayMatches = days.has(date.getDate());
    const weekdayMatches = weekdays.has(date.getDay());
    if (dayField === "*") return weekdayMatches;
    return weekdayField === "*" ? dayMatches : dayMatches || weekdayMatches;
  };

  const isFixed = isAtFixedHours(expression);
  const reference = Number(time);
  const last = reference + searchedDays * day;
  let date = new Date(Math.floor(reference / minute) * minute + minute);
  while (date.getTime() <= last) {
    // Days begin by the calendar, but hours and minutes pass as they do in fact.
    if (!months.has(date.getMonth() + 1)) {
      date = new Date(date.getFullYear(), date.getMonth() + 1);
    } else if (!isRunDay(date)) {
      date = new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1);
    } else if (isFixed && hasJustSkipped(hours, minutes, date)) {
      return date;
    } else if (!hours.has(date.getHours()) || (isFixed && isShownAgain(date))) {
      date = new Date(date.getTime() + (60 - date.getMinutes()) * minute);
    } else if (!minutes.has(date.getMinutes())) {
      date = new Date(date.getTime() + minute);
    } else {
      return date;
    }
  }
  return undefined;
}
