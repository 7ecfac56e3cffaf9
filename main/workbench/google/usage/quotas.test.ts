import { expect, test } from "vitest";
import { googleAccountUsage, quotaLabel } from "./quotas.ts";

test("quotas come in the order of their times, and only those of Google's own models", () => {
  const quotas = {
    "7d": { remainingFraction: 0.5 },
    "gemini-4-neon": { remainingAmount: 12 },
    five: { displayName: "Five hour limit", remainingFraction: 2, disabled: false },
    "3p_any": { remainingFraction: 1 },
    other: { displayName: "Claude requests", remainingFraction: 1 },
    daily: { remainingFraction: 0.1, resetAt: "2027-01-01T00:00:00Z" },
    empty: {},
  };
  const status = { format: 1, checkedAt: "2026-12-31T12:00:00Z", tier: "g1_pro", quotas };
  expect(googleAccountUsage(status)).toEqual({
    checkedAt: status.checkedAt,
    tier: "Google AI Pro",
    quotas: [
      { label: "5-hour limit", disabled: false },
      { label: "Daily limit", remainingFraction: 0.1, resetAt: "2027-01-01T00:00:00.000Z" },
      { label: "Weekly limit", remainingFraction: 0.5 },
      { label: "Gemini 4 Neon", remainingAmount: 12 },
    ],
  });
  expect(googleAccountUsage({ ...status, checkedAt: "soon" })).toBeUndefined();
});

test.each([
  ["x", "image requests remaining", "Image requests"],
  ["x", "weekly requests remaining", "Weekly limit"],
  ["x", "CLI requests", "Plan limit"],
  ["x", "Gemini Ultra", "Gemini Ultra"],
  ["g1-credits", "", "Google AI credits"],
  ["premium", "Anything", "Pro limit"],
])("the quota %s (%s) is shown as %s", (id, displayName, label) => {
  expect(quotaLabel(id, { displayName })).toBe(label);
});
