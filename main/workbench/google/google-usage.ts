import type { GoogleUsageRecord } from "@zundra/protocol/records/google-account";

export const GOOGLE_USAGE_FRESH_MS = 15 * 60_000;

/** Whether the quotas of the Google account must be fetched again. */
export function isGoogleUsageStale(
  record: GoogleUsageRecord | undefined,
  now = Date.now(),
): boolean {
  if (!record) return true;
  const age = now - Date.parse(record.checkedAt);
  const isFresh = age <= GOOGLE_USAGE_FRESH_MS;
  return !isFresh || record.quotas.some(({ resetAt }) => resetAt && Date.parse(resetAt) <= now);
}

const plans = { ultra: "Google AI Ultra", pro: "Google AI Pro", plus: "Google AI Plus" } as const;

/** The plan that Google's services name in many ways, such as "g1_pro_tier". */
export function googlePlanLabel(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const name = value
    .trim()
    .toLowerCase()
    .replace(/[_\s-]+/g, " ");
  if (/^(?:google )?free(?: tier)?$/.test(name)) return "Google account";
  const plan = /^(?:google (?:ai )?|g1 )?(ultra|pro|plus)(?: lite)?(?: tier)?$/.exec(name)?.[1];
  return plan && plans[plan as keyof typeof plans];
}
