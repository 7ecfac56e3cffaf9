import { parseCountWord, scheduleUnitMs } from "./counts.ts";
import { every, matchStart, onceAfter } from "./schedule.ts";
import type { Groups, ParsedSchedule, Rule } from "./schedule.ts";

const decimal = String.raw`\d+(?:\.\d+)?`;
const numerals = "[一二两俩三四五六七八九十]{1,3}半?";
const englishCount = String.raw`(?<count>${decimal}|an?(?!\w))`;
const englishUnit = "s|secs?|seconds?|m|mins?|minutes?|h|hrs?|hours?|d|days?";

/** More of the same span, which would be lost: "1 hour and 30 minutes", "1小时30分钟", "2天半". */
const moreOfSpan =
  String.raw`(?:\s+and\s+|(?<=h|hrs?|hours?)\s*)(?:${decimal}|an?)\s*(?:${englishUnit}|half)(?!\w)|` +
  String.raw`半|(?<=小时)\s*零?(?:${decimal}|${numerals})\s*分`;
/** What names a weekday or a part of the day: "每周一" is no week, "每天晚上" has an hour. */
const partOfTime = "(?<=[周期拜])[一二三四五六日天末]|凌晨|早上|上午|中午|下午|傍晚|晚上";

/** "1.5h" for 1.5 hours. */
const shortSpan = (count: number, unit = "") => `${count}${unit.charAt(0).toLowerCase()}`;

const englishIntervalPattern = new RegExp(
  String.raw`^every\s+(?:${englishCount}\s*)?(?<unit>${englishUnit}|w|wks?|weeks?)(?!\w|${moreOfSpan})`,
  "i",
);

const englishInterval: Rule = (text, now) => {
  const found = matchStart(englishIntervalPattern, text);
  if (!found) return undefined;
  const { count: word, unit = "" } = found.groups;
  const count = parseCountWord(word) ?? 1;
  return every(count * scheduleUnitMs(unit), `Every ${shortSpan(count, unit)}`, found.rest, now);
};

const chineseIntervalPattern = new RegExp(
  String.raw`^每隔?\s*(?:(?<count>${decimal}|半|${numerals})\s*)?个?` +
    `(?<unit>秒钟?|分钟?|小时|天|日|周|星期|礼拜)(?!${partOfTime}|${moreOfSpan})`,
);

const chineseInterval: Rule = (text, now) => {
  const found = matchStart(chineseIntervalPattern, text);
  if (!found) return undefined;
  const { count: word, unit = "" } = found.groups;
  const count = parseCountWord(word);
  const label = `每 ${count ? word : 1} ${unit}`;
  return every((count ?? 1) * scheduleUnitMs(unit), label, found.rest, now);
};

const namedIntervals = [
  ["Hourly", "hour"],
  ["Daily", "day"],
  ["Weekly", "week"],
] as const;

const namedInterval: Rule = (text, now) => {
  const found = matchStart(/^(?<name>hourly|daily|weekly)(?!\w)/i, text);
  const name = found?.groups.name?.toLowerCase();
  const interval = namedIntervals.find(([label]) => label.toLowerCase() === name);
  return found && interval && every(scheduleUnitMs(interval[1]), interval[0], found.rest, now);
};

const chineseFraction: Rule = (text, now) => {
  const pattern = /^(?:(?<half>半个?小时)|一刻钟)(?:后|之后|以后|内)?/;
  const found = matchStart(pattern, text);
  if (!found) return undefined;
  const minutes = found.groups.half ? 30 : 15;
  return onceAfter(minutes * scheduleUnitMs("min"), `${minutes}分钟后`, found.rest, now);
};

function englishDelay(groups: Groups, prompt: string, now: number): ParsedSchedule | undefined {
  const count = parseCountWord(groups.count);
  if (!count) return undefined;
  const delay = count * scheduleUnitMs(groups.unit ?? "");
  return onceAfter(delay, `In ${shortSpan(count, groups.unit)}`, prompt, now);
}

function chineseDelay(groups: Groups, prompt: string, now: number): ParsedSchedule | undefined {
  const count = parseCountWord(groups.count);
  const { unit = "" } = groups;
  if (!count) return undefined;
  const shownUnit = unit === "分" ? "分钟" : unit === "时" ? "小时" : unit;
  return onceAfter(count * scheduleUnitMs(unit), `${count}${shownUnit}后`, prompt, now);
}

const englishLeadingPattern = new RegExp(
  String.raw`^(?:(?:in|after)\s+)?${englishCount}\s*(?<unit>${englishUnit})(?!\w|${moreOfSpan})` +
    String.raw`(?:\s+later)?(?=[\s,:-]|$)`,
  "i",
);

const englishLeadingDelay: Rule = (text, now) => {
  const found = matchStart(englishLeadingPattern, text);
  return found && englishDelay(found.groups, found.rest, now);
};

const chineseLeadingPattern = new RegExp(
  String.raw`^(?:在\s*)?(?<count>${decimal}|${numerals})\s*个?(?<unit>秒钟?|分钟?|小时|时|天)(?!${moreOfSpan})` +
    "(?<marker>后|之后|以后|内)?",
);

const chineseLeadingDelay: Rule = (text, now) => {
  const found = matchStart(chineseLeadingPattern, text);
  if (!found) return undefined;
  const { unit = "", marker } = found.groups;
  // "5分" alone is as often a mark or a price.
  const isDelay = marker !== undefined || (unit !== "分" && unit !== "时");
  return isDelay ? chineseDelay(found.groups, found.rest, now) : undefined;
};

/**
 * Splits `text` before its third last word, its second last and its last. Looking for a delay only
 * there, and not behind every blank, keeps a long text fast.
 */
function splitsNearEnd(text: string, separator: RegExp): { prompt: string; tail: string }[] {
  const splits: { prompt: string; tail: string }[] = [];
  let end = text.length;
  while (splits.length < 3 && end > 0) {
    let start = end;
    while (start > 0 && !separator.test(text.charAt(start - 1))) start--;
    end = start;
    while (end > 0 && separator.test(text.charAt(end - 1))) end--;
    splits.push({ prompt: text.slice(0, end), tail: text.slice(start) });
  }
  return splits.toReversed().filter(({ prompt }) => prompt !== "");
}

const englishTrailingPattern = new RegExp(
  String.raw`^(?:in|after)\s+${englishCount}\s*(?<unit>${englishUnit})[.!?]*$`,
  "i",
);

const englishTrailingDelay: Rule = (text, now) => {
  for (const { prompt, tail } of splitsNearEnd(text, /\s/)) {
    const groups = englishTrailingPattern.exec(tail)?.groups;
    if (groups) return englishDelay(groups, prompt, now);
  }
  return undefined;
};

const chineseTrailingPattern = new RegExp(
  String.raw`^(?:在\s*)?(?<count>${decimal}|半|${numerals})\s*个?(?<unit>秒钟?|分钟|小时|天)` +
    "(?:后|之后|以后)[。！!？?]*$",
);

const chineseTrailingDelay: Rule = (text, now) => {
  for (const { prompt, tail } of splitsNearEnd(text, /[,，\s]/)) {
    const groups = chineseTrailingPattern.exec(tail)?.groups;
    if (groups) return chineseDelay(groups, prompt, now);
  }
  return undefined;
};

/** Spans of time, in the order in which they are tried. */
export const spanRules: readonly Rule[] = [
  englishInterval,
  chineseInterval,
  namedInterval,
  chineseFraction,
  englishLeadingDelay,
  chineseLeadingDelay,
  englishTrailingDelay,
  chineseTrailingDelay,
];
