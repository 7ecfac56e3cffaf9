import { afterEach, expect, test, vi } from "vitest";
import { nextCronRun } from "./cron-runs.ts";

afterEach(() => vi.unstubAllEnvs());

test.each([
  ["Europe/Berlin", "30 2 * * *", "2025-03-30T00:59:00Z", "2025-03-30T01:00:00.000Z"],
  ["Europe/Berlin", "30 2 * * *", "2025-03-30T01:00:00Z", "2025-03-31T00:30:00.000Z"],
  ["Europe/Berlin", "30 2 31 * *", "2025-03-30T00:59:00Z", "2025-03-31T00:30:00.000Z"],
  ["Europe/Berlin", "30 * * * *", "2025-03-30T00:59:00Z", "2025-03-30T01:30:00.000Z"],
  ["Europe/Berlin", "30 2 * * *", "2025-10-26T00:30:00Z", "2025-10-27T01:30:00.000Z"],
  ["Europe/Berlin", "30 * * * *", "2025-10-26T00:30:00Z", "2025-10-26T01:30:00.000Z"],
  ["Australia/Adelaide", "15 2 * * *", "2025-10-04T16:20:00Z", "2025-10-04T16:30:00.000Z"],
  ["Australia/Adelaide", "15 2 * * *", "2025-10-04T16:30:00Z", "2025-10-05T15:45:00.000Z"],
  ["America/Santiago", "0 0 * * *", "2025-09-07T03:59:00Z", "2025-09-07T04:00:00.000Z"],
])("in %s, %s runs after %s at %s", (zone, expression, now, next) => {
  vi.stubEnv("TZ", zone);
  expect(nextCronRun(expression, Date.parse(now))).toBe(next);
});
