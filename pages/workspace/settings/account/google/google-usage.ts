import type { Translate } from "@zundra/localization/strings";
import type { GoogleQuota, GoogleUsageRecord } from "@zundra/protocol/records/google-account";

type Usage = GoogleUsageRecord | undefined;

export const GOOGLE_USAGE_STALE_MS = 15 * 60_000;

const hasReset = ({ quotas }: GoogleUsageRecord, now: number) =>
  quotas.some(({ resetAt }) => Date.parse(resetAt ?? "") <= now);

/** What is shown of it may be wrong by now. */
export function needsGoogleUsageRefresh(usage: Usage, now = Date.now()): boolean {
  if (!usage) return true;
  const isFresh = now - Date.parse(usage.checkedAt) < GOOGLE_USAGE_STALE_MS;
  return !isFresh || hasReset(usage, now);
}

/** The same for a record that is there: one without a readable time still counts. */
export function isGoogleUsageExpired(usage: Usage, now = Date.now()): boolean {
  if (!usage) return false;
  return now - Date.parse(usage.checkedAt) >= GOOGLE_USAGE_STALE_MS || hasReset(usage, now);
}

/** The last good record, and whose it is. It outlives the settings page. */
let kept: { email: string; usage: GoogleUsageRecord } | undefined;

export const keepGoogleUsage = (email: string, usage: GoogleUsageRecord): void => {
  if (email) kept = { email, usage };
};

export const forgetGoogleUsage = (email = kept?.email): void => {
  if (kept?.email === email) kept = undefined;
};

/** The newest that is known of the account: kept here, or told with the settings. */
export function cachedGoogleUsage(email: string, told: Usage): Usage {
  if (kept?.email === email && needsGoogleUsageRefresh(kept.usage)) kept = undefined;
  const own = kept?.email === email ? kept.usage : undefined;
  const isNewer = !own || Date.parse(told?.checkedAt ?? "") >= Date.parse(own.checkedAt);
  if (!told || needsGoogleUsageRefresh(told) || !isNewer) return own;
  keepGoogleUsage(email, told);
  return told;
}

const isSameDay = (a: Date, b: Date) => a.toDateString() === b.toDateString();

/** When a quota begins anew, as briefly as it can be said. */
export function usageResetText(
  resetAt: string | undefined,
  t: Translate,
  locale: string,
  now = new Date(),
): string | undefined {
  const reset = new Date(resetAt ?? "");
  if (Number.isNaN(reset.getTime())) return undefined;
  const time = reset.toLocaleTimeString(locale, { hour: "numeric", minute: "2-digit" });
  if (isSameDay(reset, now)) return t("general.usageResetsToday", { time });
  const tomorrow = new Date(now);
  tomorrow.setDate(now.getDate() + 1);
  if (isSameDay(reset, tomorrow)) return t("general.usageResetsTomorrow", { time });
  const isThisYear = reset.getFullYear() === now.getFullYear();
  const date = reset.toLocaleDateString(locale, {
    month: "short",
    day: "numeric",
    ...(!isThisYear && { year: "numeric" }),
  });
  return t("general.usageResets", { date });
}

/** Nothing where only an amount is known, or the quota isn't part of the plan. */
export function percentLeft({ disabled, remainingFraction }: GoogleQuota): number | undefined {
  if (disabled || remainingFraction === undefined) return undefined;
  return Math.max(0, Math.min(Math.round(remainingFraction * 100), 100));
}

/** Little is left only where the plan pays just now: else something else does. */
export function quotaTone(percent: number, isActive: boolean): string {
  if (percent <= 10) return isActive ? "danger" : "warning";
  if (percent <= 25) return "warning";
  return percent <= 50 ? "moderate" : "healthy";
}
