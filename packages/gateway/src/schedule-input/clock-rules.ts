import {
  chineseTime,
  clockText,
  englishTime,
  markedChineseTime,
  touchedEnglishTime,
  readChineseTime,
  readEnglishTime,
} from "./clock-times.ts";
import type { ClockTime } from "./clock-times.ts";
import { matchStart, onceAt, onCron } from "./schedule.ts";
import type { ParsedSchedule, Rule } from "./schedule.ts";

/** Every week on `weekdays`, written as in a cron expression. */
function repeated(
  time: ClockTime | undefined,
  weekdays: string | number,
  label: string,
  rest: string,
  now: number,
): ParsedSchedule | undefined {
  if (!time) return undefined;
  const isNextDay = time.hour === 24;
  const days = isNextDay
    ? String(weekdays).replace(/\d/g, (day) => `${Number(day) + 1}`)
    : weekdays;
  const expression = `${time.minute} ${isNextDay ? 0 : time.hour} * * ${days}`;
  return onCron(expression, `${label}${clockText(time)}`, rest, now);
}

/** At `time` of the named day; without one, when the clock shows it next. */
function once(
  time: ClockTime,
  day: "today" | "tomorrow" | undefined,
  label: string,
  rest: string,
  now: number,
): ParsedSchedule | undefined {
  const date = new Date(now);
  const onDay = (offset: number) =>
    new Date(
      date.getFullYear(),
      date.getMonth(),
      date.getDate() + offset,
      time.hour,
      time.minute,
    ).getTime();
  const isPassed = onDay(0) <= now;
  if (day === "today" && isPassed) return undefined;
  return onceAt(
    day === "tomorrow" || isPassed ? onDay(1) : onDay(0),
    `${label}${clockText(time)}`,
    rest,
  );
}

const chineseWorkdaysPattern = new RegExp(String.raw`^(?:每个?)?工作日\s*${chineseTime}`);

const chineseWorkdays: Rule = (text, now) => {
  const found = matchStart(chineseWorkdaysPattern, text);
  return found && repeated(readChineseTime(found.groups), "1-5", "工作日 ", found.rest, now);
};

const englishWeekdaysPattern = new RegExp(
  String.raw`^(?:every\s+weekday|weekdays)(?:\s+at)?\s+${englishTime}`,
  "i",
);

const englishWeekdays: Rule = (text, now) => {
  const found = matchStart(englishWeekdaysPattern, text);
  return found && repeated(readEnglishTime(found.groups), "1-5", "Weekdays · ", found.rest, now);
};

const chineseWeekdayNumbers = "日一二三四五六";
const chineseWeeklyPattern = new RegExp(
  String.raw`^每(?:周|星期|礼拜)(?<weekday>[一二三四五六日天])\s*${chineseTime}`,
);

const chineseWeekly: Rule = (text, now) => {
  const found = matchStart(chineseWeeklyPattern, text);
  if (!found) return undefined;
  const weekday = found.groups.weekday?.replace("天", "日") ?? "";
  const number = chineseWeekdayNumbers.indexOf(weekday);
  return repeated(readChineseTime(found.groups), number, `每周${weekday} `, found.rest, now);
};

const englishWeekdayLabels = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];
const englishWeeklyPattern = new RegExp(
  String.raw`^every\s+(?<weekday>mon(?:day)?|tue(?:s(?:day)?)?|wed(?:nesday)?|thu(?:r(?:s(?:day)?)?)?|` +
    String.raw`fri(?:day)?|sat(?:urday)?|sun(?:day)?)(?:\s+at)?\s+${englishTime}`,
  "i",
);

const englishWeekly: Rule = (text, now) => {
  const found = matchStart(englishWeeklyPattern, text);
  if (!found) return undefined;
  const start = found.groups.weekday?.slice(0, 3).toLowerCase();
  const number = englishWeekdayLabels.findIndex((label) => label.toLowerCase() === start);
  const label = `${englishWeekdayLabels[number]} `;
  return repeated(readEnglishTime(found.groups), number, label, found.rest, now);
};

const dailyPattern = new RegExp(
  String.raw`^(?:daily(?:\s+at)?|every\s+day(?:\s+at)?|每天)\s*${englishTime}`,
  "i",
);

/** A bare hour after "daily" is more often a number of things to do. */
const daily: Rule = (text, now) => {
  const found = matchStart(dailyPattern, text);
  if (!found || !(found.groups.minute ?? found.groups.half)) return undefined;
  return repeated(readEnglishTime(found.groups), "*", "Daily at ", found.rest, now);
};

const chineseDailyPattern = new RegExp(String.raw`^每[天日]\s*${markedChineseTime}`);

const chineseDaily: Rule = (text, now) => {
  const found = matchStart(chineseDailyPattern, text);
  return found && repeated(readChineseTime(found.groups), "*", "每天 ", found.rest, now);
};

const chineseOncePattern = new RegExp(
  String.raw`^(?:在\s*)?(?:(?<day>今天|明天|今早|明早|今晚|明晚)\s*)?${markedChineseTime}`,
);

const chineseOnce: Rule = (text, now) => {
  const found = matchStart(chineseOncePattern, text);
  if (!found) return undefined;
  const { day, part } = found.groups;
  const time = readChineseTime(found.groups, day);
  if (!time || !(day ?? part ?? /[点时]/.test(text))) return undefined;
  const named = day ? (day.startsWith("明") ? "tomorrow" : "today") : undefined;
  return once(time, named, named === "tomorrow" ? "明天 " : "", found.rest, now);
};

const englishOncePattern = new RegExp(
  String.raw`^(?:(?<day>today|tomorrow)\s+)?(?:at|在)\s*${touchedEnglishTime}`,
  "i",
);

const englishOnce: Rule = (text, now) => {
  const found = matchStart(englishOncePattern, text);
  const time = found && readEnglishTime(found.groups);
  if (!time) return undefined;
  const { day, minute, half } = found.groups;
  if (!(minute ?? half) && !/^(?:at\s|在)/i.test(text)) return undefined;
  const named = day?.toLowerCase() as "today" | "tomorrow" | undefined;
  return once(time, named, named === "tomorrow" ? "Tomorrow " : "At ", found.rest, now);
};

/** Times of the day, in the order in which they are tried. */
export const clockRules: readonly Rule[] = [
  chineseWorkdays,
  englishWeekdays,
  chineseWeekly,
  englishWeekly,
  daily,
  chineseDaily,
  chineseOnce,
  englishOnce,
];
