import { parseCountWord } from "./counts.ts";
import type { Groups } from "./schedule.ts";

export interface ClockTime {
  /** 24 is the midnight at the end of the day. */
  hour: number;
  minute: number;
}

/** Pieces of patterns. All named groups belong to the one time that a pattern may hold. */
const englishHourAndMinute =
  String.raw`(?<hour>\d{1,2})(?:[:.](?<minute>\d{2}))?` +
  String.raw`(?:\s*(?:(?<half>[ap]m|[ap]\.m\.)|o['’]clock)(?!\w))?`;
/** What makes a number something else than an hour: more digits, or a unit behind a bare number. */
const otherNumber =
  String.raw`[:.–-]?\d|\s*[ap]\.?m(?!\w)|(?<![:.]\d\d|m\.?)\s*(?:[分秒点时号月日天周个]|小时|星期|` +
  String.raw`[0-5]\d(?!\d)|(?:secs?|seconds?|mins?|minutes?|h|hrs?|hours?|days?|weeks?)(?!\w))`;
/** A time before anything but a letter that touches it. */
export const englishTime = String.raw`${englishHourAndMinute}(?!\w|${otherNumber})`;
/** A time that Chinese words may touch, as in "在9:30开会". */
export const touchedEnglishTime = `${englishHourAndMinute}(?![a-z]|${otherNumber})`;

const chineseTimeWith = (hourMark: string) =>
  String.raw`(?:(?<part>凌晨|早上|上午|中午|下午|傍晚|晚上)\s*)?` +
  `(?<hour>\\d{1,2}|[一二两三四五六七八九十]{1,3})${hourMark}` +
  String.raw`(?<minute>半|[一三]刻|\d{1,2}|[一二三四五六七八九十]{1,3})?[分整钟]?`;
export const chineseTime = chineseTimeWith("[:：点时]?");
/** With the word or mark between hour and minutes that tells a time from any other number. */
export const markedChineseTime = chineseTimeWith("[:：点时]");

export function readEnglishTime({ hour, minute = "0", half }: Groups): ClockTime | undefined {
  if (Number(hour) > 23 || Number(minute) > 59) return undefined;
  const shift = half?.charAt(0).toLowerCase();
  return { hour: englishHour(Number(hour), shift), minute: Number(minute) };
}

function englishHour(hour: number, half: string | undefined): number {
  if (half === "p" && hour >= 1 && hour <= 11) return hour + 12;
  return half === "a" && hour === 12 ? 0 : hour;
}

/** `dayWord` is one such as "今晚", which tells the part of the day when nothing else does. */
export function readChineseTime(
  { hour, minute, part }: Groups,
  dayWord?: string,
): ClockTime | undefined {
  const hours = parseCountWord(hour);
  const minutes = fractions.get(minute) ?? Math.trunc(parseCountWord(minute) ?? 0);
  if (hours === undefined || hours >= 24 || minutes > 59) return undefined;
  return { hour: chineseHour(Math.trunc(hours), part ?? dayWord), minute: minutes };
}

const fractions = new Map<string | undefined, number>([
  ["一刻", 15],
  ["半", 30],
  ["三刻", 45],
]);

function chineseHour(hour: number, part: string | undefined): number {
  switch (part) {
    case "晚上":
    case "今晚":
    case "明晚":
      return hour >= 1 && hour <= 12 ? hour + 12 : hour;
    case "下午":
    case "傍晚":
      return hour >= 1 && hour <= 11 ? hour + 12 : hour;
    case "中午":
      return hour >= 1 && hour <= 3 ? hour + 12 : hour;
    case "凌晨":
      return hour === 12 ? 0 : hour;
    default:
      return hour;
  }
}

/** "09:05" */
export function clockText({ hour, minute }: ClockTime): string {
  return [hour, minute].map((number) => String(number).padStart(2, "0")).join(":");
}
