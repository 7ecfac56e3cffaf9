import { markedChineseTime } from "./clock-times.ts";
import type { ParsedSchedule } from "./schedule.ts";

/** Not before "'s": Monday's report is a thing, no time. */
const end = String.raw`(?!['’\w])`;
const anyOf = (...patterns: string[]) => new RegExp(patterns.join("|"), "i");

const weekday = "(?:mon|tues|wednes|thurs|fri|satur|sun|week)days?";
const month = "(?:jan|feb|mar|apr|may|june?|july?|aug|sept?|oct|nov|dec)[a-z]*";
const unit = "(?:seconds?|secs?|minutes?|mins?|hours?|hrs?|days?|weeks?|months?|years?)";
const fewWords = "(?:an?|one|two|three|four|five|six|a few|several)";

/** "every day", "on Mondays", "on the 1st", "tomorrow" */
const days =
  String.raw`(?<!\w)(?:(?:on|every|each|next|this)\s+(?:${weekday}|weekends?|day|week|month|` +
  String.raw`(?:the\s+)?\d{1,2}(?:st|nd|rd|th)|${month}\s+\d{1,2})|today|tomorrow|tonight)${end}|` +
  "(?:周|星期|礼拜)[一二三四五六日天末]|[今明后]天|[今明]晚|工作日|周末";

/** "at 9", "9:30", "5 pm", "at noon", "in the morning" */
const times =
  String.raw`(?<!\w)at\s+(?:\d{1,2}(?![\d%.,:$€£]|\s*%)|noon|midnight|night)${end}|` +
  String.raw`(?<![\w:.])\d{1,2}(?::[0-5]\d(?!\d)|\s*[ap]\.?m(?!\w))|` +
  String.raw`(?<!\w)(?:in\s+the|every|each)\s+(?:morning|afternoon|evening|night)${end}|` +
  `${markedChineseTime}|凌晨|早上|上午|中午|下午|傍晚|晚上`;

/** "until Friday", "for two hours", "3 times", "from 9 to 17", "starting next week" */
const ends =
  String.raw`(?<!\w)(?:until|till?|starting|beginning|except\s+(?:on\s+)?${weekday}|` +
  String.raw`for\s+(?:the\s+next\s+)?(?:\d+(?:\.\d+)?|${fewWords})\s*${unit}|\d+\s+times|` +
  String.raw`during\s+(?:the\s+)?(?:day|night|week|work|office|business))${end}|` +
  String.raw`(?<!\w)(?:between|from)\s+(?:\d{1,2}|${weekday})\s*(?:and|to|till|until|-|–)|` +
  String.raw`直到|为止|截止|持续|除了|[\d一二两三四五六七八九十]次`;

/** "every hour", "hourly" */
const repeats =
  String.raw`(?<!\w)(?:(?:every|each)\s+(?:\d|other\s|${weekday}|${unit})|hourly)${end}|` +
  String.raw`每隔?[\d一二两三四五六七八九十半]{0,3}个?(?:秒|分|小时|天|日|周|星期|礼拜)`;

/** What may not stand in the task any more, by how its time was named. */
const others = {
  interval: anyOf(days, times, ends),
  cron: anyOf(days, ends, String.raw`(?<!\w)and\s+(?:at\s+)?\d{1,2}(?::\d|\s*[ap]m)`),
  at: anyOf(days, repeats),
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

/**
 * Whether the task still names a time, an end or a time zone, which would be lost: "every day check mail at 9:00",
 * "every 10 minutes until 5pm check the build", "at 3pm EST call mom". Who is asked once too often loses nothing.
 */
export function losesTiming(schedule: ParsedSchedule): boolean {
  const { kind, prompt } = schedule;
  const isDelay = kind === "once" && schedule.delayMs !== undefined;
  if (others[isDelay ? "after" : kind === "once" ? "at" : kind].test(prompt)) return true;
  if (isDelay || kind === "interval") return false;
  return zone.test(prompt) || zoneAtStart.some((pattern) => pattern.test(prompt));
}
