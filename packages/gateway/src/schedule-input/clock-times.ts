import { parseCountWord } from "./counts.ts";
import type { Groups } from "./schedule.ts";

export interface ClockTime {
  hour: number;
  minute: number;
}

/** Pieces of patterns. All named groups belong to the one time that a pattern may hold. */
export const englishTime = String.raw`(?<hour>\d{1,2})(?::(?<minute>\d{2}))?(?:\s*(?<half>am|pm)(?!\w))?`;

const chineseTimeWith = (hourMark: string) =>
  String.raw`(?:(?<part>凌晨|早上|上午|中午|下午|傍晚|晚上)\s*)?` +
  `(?<hour>\\d{1,2}|[一二两三四五六七八九十]{1,3})${hourMark}` +
  String.raw`(?<minute>半|\d{1,2}|[一二三四五六七八九十]{1,3})?分?`;
export const chineseTime = chineseTimeWith("[:：点时]?");
/** With the word or mark between hour and minutes that tells a time from any other number. */
export const markedChineseTime = chineseTimeWith("[:：点时]");

function clockTime(hour: number, minute: number): ClockTime | undefined {
  return hour <= 23 && minute <= 59 ? { hour, minute } : undefined;
}

export function readEnglishTime({ hour, minute, half }: Groups): ClockTime | undefined {
  return clockTime(englishHour(Number(hour), half?.toLowerCase()), Number(minute ?? 0));
}

function englishHour(hour: number, half: string | undefined): number {
  if (half === "pm" && hour >= 1 && hour <= 11) return hour + 12;
  return half === "am" && hour === 12 ? 0 : hour;
}

/** `dayWord` is one such as "今晚", which tells the part of the day when nothing else does. */
export function readChineseTime(
  { hour, minute, part }: Groups,
  dayWord?: string,
): ClockTime | undefined {
  const hours = parseCountWord(hour);
  if (hours === undefined) return undefined;
  const minutes = minute === "半" ? 30 : Math.trunc(parseCountWord(minute) ?? 0);
  return clockTime(chineseHour(Math.trunc(hours), part ?? dayWord), minutes);
}

function chineseHour(hour: number, part: string | undefined): number {
  switch (part) {
    case "下午":
    case "傍晚":
    case "晚上":
    case "今晚":
    case "明晚":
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
