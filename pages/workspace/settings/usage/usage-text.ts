import type { UsageAggregate, UsageCalendarDay } from "@zundra/protocol/records/usage";
import { t } from "@zundra/localization/strings";
import { documentLanguage } from "../../store/page/language-preference.ts";

/** "12,345"; short "12.3K". A dash where nobody has reported the figure. */
export function formatCount(count: number | null | undefined, isShort = false): string {
  if (count == null) return "—";
  const short = { notation: "compact", maximumFractionDigits: 1 } as const;
  return new Intl.NumberFormat(documentLanguage(), isShort ? short : undefined).format(count);
}

/** "April 2, 2025" */
export function formatUsageDate(date: string): string {
  return dateText(date, { dateStyle: "long" });
}

/** "Apr" */
export function formatMonth(date: string): string {
  return dateText(date, { month: "short" });
}

function dateText(date: string, form: Intl.DateTimeFormatOptions): string {
  const format = new Intl.DateTimeFormat(documentLanguage(), { ...form, timeZone: "UTC" });
  return format.format(new Date(`${date}T00:00:00Z`));
}

export function usageCountText(count: number, unit: "day" | "turn" | "call"): string {
  if (unit !== "day") return t(`usage.${unit}Count`, { count });
  const form = { style: "unit", unit, unitDisplay: "long" } as const;
  return new Intl.NumberFormat(documentLanguage(), form).format(count);
}

export function tokenCoverageNote(totals: UsageAggregate): string {
  if (totals.totalTokens === null) return t("usage.noTokens");
  return t(totals.unknownTokenEvents > 0 ? "usage.partialTokens" : "usage.tokenNote");
}

export const isActive = ({ turns, requests, media, sessions }: UsageCalendarDay): boolean =>
  turns + requests + media + sessions > 0;

export function reportedTokensText(day: UsageCalendarDay): string {
  if (day.totalTokens === null) return t("ui.cc7ef06a6b4d");
  return t("usage.reportedTokens", { count: formatCount(day.totalTokens) });
}

export function dayLabel(day: UsageCalendarDay): string {
  const what = isActive(day)
    ? [
        usageCountText(day.turns, "turn"),
        usageCountText(day.requests, "call"),
        reportedTokensText(day),
      ].join(", ")
    : t("usage.emptyDay");
  return `${formatUsageDate(day.date)}: ${what}`;
}
