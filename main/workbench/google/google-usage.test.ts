import { expect, test } from "vitest";
import { googlePlanLabel, isGoogleUsageStale } from "./google-usage.ts";

test.each([
  ["ultra_tier", "Google AI Ultra"],
  [" G1 Pro Lite", "Google AI Pro"],
  ["google-ai  plus", "Google AI Plus"],
  ["Google free tier", "Google account"],
  ["free", "Google account"],
  ["enterprise", undefined],
  ["g1 ai pro", undefined],
  [5, undefined],
])("the plan %j is shown as %s", (tier, label) => {
  expect(googlePlanLabel(tier)).toBe(label);
});

test.each([
  ["14 minutes old", { checkedAt: "2025-03-03T08:00:00Z" }, 14 * 60_000, false],
  ["15 minutes old", { checkedAt: "2025-03-03T08:00:00Z" }, 15 * 60_000, false],
  ["a little older", { checkedAt: "2025-03-03T08:00:00Z" }, 15 * 60_000 + 1, true],
  ["without a time", { checkedAt: "soon" }, 0, true],
  ["with a quota that is full again", { resetAt: "2025-03-03T08:01:00Z" }, 60_000, true],
])("a record %s", (_name, { checkedAt = "2025-03-03T08:00:00Z", resetAt }: Times, age, isStale) => {
  const record = { checkedAt, quotas: [{ label: "Daily", resetAt }] };
  expect(isGoogleUsageStale(record, Date.parse("2025-03-03T08:00:00Z") + age)).toBe(isStale);
});

interface Times {
  checkedAt?: string;
  resetAt?: string;
}
