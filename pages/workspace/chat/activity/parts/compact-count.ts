import { documentLanguage } from "../../../store/page/language-preference.ts";

const formats = new Map<string, Intl.NumberFormat>();

/** "1.2K"; "" for what is no count. */
export function compactCount(value: unknown): string {
  const count = typeof value === "string" && value.trim() ? Number(value) : value;
  if (typeof count !== "number" || !Number.isFinite(count) || count < 0) return "";
  const language = documentLanguage();
  const known = formats.get(language);
  const format =
    known ?? new Intl.NumberFormat(language, { notation: "compact", maximumFractionDigits: 1 });
  if (!known) formats.set(language, format);
  return format.format(Math.round(count));
}
