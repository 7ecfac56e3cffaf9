import { markedChineseTime } from "./clock-times.ts";
import { isAtFixedHours } from "./cron.ts";
import type { ParsedSchedule } from "./schedule.ts";

/** Not before "'s": Monday's report is a thing, no time. */
const end = String.raw`(?!['’\w])`;
const anyOf = (...patterns: string[]) => new RegExp(patterns.join("|"), "i");

const unit = "(?:seconds?|secs?|minutes?|mins?|hours?|hrs?|days?|weeks?|months?|years?)";
const few = "(?:an?|one|two|three|four|five|six|ten|a few|several)";
const weekday = "(?:mon|tues|wednes|thurs|fri|satur|sun|week)days?|weekends?";
const month = "(?:jan|feb|mar|apr|may|june?|july?|aug|sept?|oct|nov|dec)[a-z]*";

/** "today", "tomorrow", "this afternoon", "next week" */
const near =
  String.raw`(?<!\w)(?:today|tomorrow|tonight|(?:this|next)\s+(?:morning|afternoon|evening|night|week|month|year))${end}|` +
  "[今明后]天|[今明]晚";
/** What comes each day has a "today" of its own, unless it begins or ends with it. */
const nearBorder =
  String.raw`(?<!\w)(?:from|until|till?|through|except|as\s+of|(?:start|beginn?)(?:ing)?)\s+(?:${near})|` +
  `[从自到](?:${near})|(?:${near})(?:起|开始)`;

/** "Monday", "on the 1st", "5 March", "in May", "2025-03-05", "3/5" */
const days =
  String.raw`(?<!\w)(?:${weekday}|` +
  String.raw`(?:on\s+the\s+)\d{1,2}(?:st|nd|rd|th)|\d{1,2}(?:st|nd|rd|th)?\s+(?:of\s+)?${month}|${month}\s+\d{1,2}|` +
  String.raw`(?:in|on|until|till|from)\s+${month}|\d{4}-\d\d-\d\d|\d{1,2}\/\d{1,2})${end}|` +
  "(?:周|星期|礼拜)[一二三四五六日天末](?!程)|工作日|周末";

const hour = "(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve)";

/** "at 9", "by 6", "9:30", "5 pm", "17h", "9 o'clock", "at nine", "half past nine", "noon", "in the morning" */
const times =
  String.raw`(?<!\w)o['’]clock|^at\s+${hour}${end}|(?<!\w)at\s+${hour}\s*(?:$|[,.;!])|` +
  String.raw`(?<!\w)(?:(?:at|by|before|after|around)\s+|@\s*)\d{1,2}(?![\d%.,:$€£]|\s*%)${end}|` +
  String.raw`(?<![\w:.])\d{1,2}(?::[0-5]\d(?!\d)|h(?:[0-5]\d)?(?!\w)|\s*[ap]\.?m(?!\w))|` +
  String.raw`(?<!\w)(?:half\s+past|quarter\s+(?:past|to)|noon|midday|midnight|mornings?|afternoons?|evenings?|nights?)${end}|` +
  `${markedChineseTime}|凌晨|早上|上午|中午|下午|傍晚|晚上`;

/** "until it's green", "for two hours", "3 times", "三次" (but "一次" belongs to each run), "from 9 to 17", "starting in 5 minutes" */
const ends =
  String.raw`(?<!\w)(?:until|till?|(?:for|in|after|within)\s+(?:the\s+next\s+)?(?:\d+(?:\.\d+)?|${few})\s*${unit}|\d+\s+times|` +
  String.raw`during\s+(?:the\s+)?(?:day|week|work|office|business))${end}|` +
  String.raw`(?<!\w)(?:between|from)\s+\d{1,2}\s*(?:and|to|till|until|-|–)|` +
  String.raw`直到|为止|截止|持续|除了|(?:\d\d|[2-9二两三四五六七八九十])次`;

/** "every hour", "every other day", "hourly" */
const repeats =
  String.raw`(?<!\w)(?:(?:every|each)\s+(?:(?:other|second|\d+|${few})\s+)?(?:${unit}|${weekday})|hourly)${end}|` +
  String.raw`每隔?[\d一二两三四五六七八九十半]{0,3}个?(?:秒|分|小时|天|日|周|星期|礼拜)`;

/** What may not stand in the task any more, by how its time was named. */
const others = {
  interval: anyOf(days, near, times, ends, repeats),
  cron: anyOf(
    days,
    nearBorder,
    ends,
    repeats,
    String.raw`(?<!\w)and\s+(?:at\s+)?\d{1,2}(?::\d|\s*[ap]m)`,
  ),
  at: anyOf(days, near, repeats),
  // "In 15 minutes" says all; the task may speak of any other time.
  after: anyOf(repeats),
};

const zoneCodes =
  "UTC|GMT|[ECMP][SD]T|AK[SD]T|HST|BST|[CEW]ES?T|MSK|SGT|HKT|JST|KST|A[CEW][SD]T|NZ[SD]T";
const zone = new RegExp(String.raw`(?<!\w)(?:${zoneCodes})(?!\w)`);
/** Right behind a time also "est", "ET", "Berlin time" or "Europe/Berlin", which are words like others elsewhere. */
const zoneAtStart = [
  new RegExp(String.raw`^\(?(?:${zoneCodes}|[ECMP]T|IST|(?:eastern|pacific|local)\s)`, "i"),
  /^\(?[A-Z][a-z]+(?:\s[A-Z][a-z]+)?(?:\stime(?!\w)|\/[A-Z])/,
  /^(?:北京|东京|首尔|新加坡|伦敦|纽约|洛杉矶|巴黎|柏林|莫斯科|悉尼|美东|美西|当地|世界|格林威治)时间/,
];

/** Behind so many words nobody tells when. */
const longestLine = 2000;

/**
 * Whether a task, cut out of its line, still names a time, an end or a time zone, which would be lost: "every day check
 * mail at 9:00", "every 10 minutes until 5pm check the build", "at 3pm EST call mom". Who is asked once too often loses
 * nothing.
 */
export function namesTiming(task: string, named: keyof typeof others): boolean {
  const prompt = task.slice(0, longestLine);
  if (others[named].test(prompt)) return true;
  if (named === "after") return false;
  return zone.test(prompt) || zoneAtStart.some((pattern) => pattern.test(prompt));
}

export function losesTiming(schedule: ParsedSchedule): boolean {
  const { kind, prompt } = schedule;
  const isDelay = kind === "once" && schedule.delayMs !== undefined;
  const isAllDay = kind === "cron" && !isAtFixedHours(schedule.cronExpression);
  const named = isAllDay ? "interval" : kind === "once" ? (isDelay ? "after" : "at") : kind;
  return namesTiming(prompt, named);
}
