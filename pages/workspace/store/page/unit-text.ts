import { documentLanguage } from "./language-preference.ts";

const englishUnits = {
  second: "s",
  minute: "m",
  hour: "h",
  day: "d",
  week: "w",
  month: "mo",
  year: "y",
};

const formats = new Map<string, Intl.NumberFormat>();

function formatOf(language: string, unit: string): Intl.NumberFormat {
  const key = `${language} ${unit}`;
  const known = formats.get(key);
  if (known) return known;
  const format = new Intl.NumberFormat(language, {
    style: "unit",
    unit,
    unitDisplay: "narrow",
    maximumFractionDigits: 0,
  });
  formats.set(key, format);
  return format;
}

/** A span of time as short as it can be written: "5m". */
export function formatUnitShort(value: number, unit: keyof typeof englishUnits): string {
  const language = documentLanguage();
  if (language === "en") return `${value}${englishUnits[unit]}`;
  return formatOf(language, unit).format(value);
}
