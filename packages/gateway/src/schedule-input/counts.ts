const second = 1000;
const minute = 60 * second;
const hour = 60 * minute;
const day = 24 * hour;
const week = 7 * day;

const units: readonly (readonly [milliseconds: number, words: string])[] = [
  [second, "s sec secs second seconds 秒 秒钟"],
  [minute, "m min mins minute minutes 分 分钟"],
  [hour, "h hr hrs hour hours 时 小时 个小时"],
  [day, "d day days 天 日"],
  [week, "w wk wks week weeks 周 星期 礼拜"],
];
const unitLengths = new Map(
  units.flatMap(([length, words]) => words.split(" ").map((word) => [word, length])),
);

/** Milliseconds of a unit such as "min" or "小时"; 0 for any other word. */
export function scheduleUnitMs(word: string): number {
  return unitLengths.get(word.toLowerCase()) ?? 0;
}

const digits = "零一二三四五六七八九".split("");
const numerals = new Map(digits.map((numeral, value) => [numeral, value]));
numerals.set("〇", 0).set("两", 2).set("俩", 2).set("十", 10);

function chineseNumber(text: string): number | undefined {
  const tens = /^([一二三四五六七八九])?十([一二三四五六七八九])?$/.exec(text);
  if (!tens) return numerals.get(text);
  const [, many = "一", ones = "零"] = tens;
  return (numerals.get(many) ?? 0) * 10 + (numerals.get(ones) ?? 0);
}

/** "15", "1.5", "an", "半", "十五" or "两半" as a number above 0; nothing for any other word. */
export function parseCountWord(word: string | undefined): number | undefined {
  const text = word?.trim().toLowerCase() ?? "";
  if (text === "半") return 0.5;
  if (text === "a" || text === "an") return 1;
  if (/^\d+(?:\.\d+)?$/.test(text)) return Number(text) || undefined;
  const half = text.length > 1 && text.endsWith("半");
  const whole = chineseNumber(half ? text.slice(0, -1) : text);
  return whole === undefined ? undefined : whole + (half ? 0.5 : 0) || undefined;
}
