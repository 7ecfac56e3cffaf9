import { expect, test } from "vitest";
import {
  cachedGoogleUsage,
  forgetGoogleUsage,
  isGoogleUsageExpired,
  keepGoogleUsage,
  needsGoogleUsageRefresh,
  quotaTone,
  usageResetText,
} from "./google-usage.ts";

const t = (key: string, values: object = {}) => [key, ...Object.values(values)].join(" ");

const now = Date.now();
const at = (ms: number) => new Date(now + ms).toISOString();
const usage = (age: number, resetIn?: number) => ({
  checkedAt: at(-age),
  quotas: [{ label: "Plan limit", ...(resetIn !== undefined && { resetAt: at(resetIn) }) }],
});

test.each([
  [undefined, true, false],
  [usage(899_000), false, false],
  [usage(900_000), true, true],
  [usage(0, -3_600_000), true, true],
  [{ checkedAt: "soon", quotas: [] }, true, false],
])("of %j: read anew %s, expired %s", (record, isStale, isExpired) => {
  expect(needsGoogleUsageRefresh(record, now)).toBe(isStale);
  expect(isGoogleUsageExpired(record, now)).toBe(isExpired);
});

test("the newest record of the account counts, and never another's", () => {
  const [older, newer] = [usage(60_000), usage(1000)];
  keepGoogleUsage("ana@example.com", older);
  expect(cachedGoogleUsage("eve@example.com", undefined)).toBeUndefined();
  expect(cachedGoogleUsage("ana@example.com", undefined)).toBe(older);
  expect(cachedGoogleUsage("ana@example.com", newer)).toBe(newer);
  expect(cachedGoogleUsage("ana@example.com", older)).toBe(newer);
  forgetGoogleUsage();
  expect(cachedGoogleUsage("ana@example.com", undefined)).toBeUndefined();
});

test.each([
  ["2026-12-31T22:05:00", "general.usageResetsToday 10:05 PM"],
  ["2027-01-01T00:10:00", "general.usageResetsTomorrow 12:10 AM"],
  ["2027-01-09T00:10:00", "general.usageResets Jan 9, 2027"],
  ["soon", undefined],
])("a reset at %s reads %s", (time, text) => {
  const shown = usageResetText(time, t, "en-US", new Date("2026-12-31T12:00:00"));
  expect(shown?.replaceAll(/\s/g, " ")).toBe(text);
});

test("little is an alarm only where the plan pays", () => {
  expect([10, 11, 50, 51].map((percent) => quotaTone(percent, true))).toEqual([
    "danger",
    "warning",
    "moderate",
    "healthy",
  ]);
  expect(quotaTone(10, false)).toBe("warning");
});
