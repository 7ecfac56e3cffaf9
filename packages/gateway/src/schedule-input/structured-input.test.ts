import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildStructuredScheduleSpec } from "./structured-input.ts";

beforeEach(() => vi.stubEnv("TZ", "Europe/Berlin"));
afterEach(() => vi.unstubAllEnvs());

/** A Monday, 9:00 in Berlin. */
const now = new Date("2025-03-03T08:00:00Z");
const build = (input: object) => buildStructuredScheduleSpec(input, now);

test.each([
  [
    { kind: "once", delayMinutes: 1.5 },
    { delayMs: 90_000, scheduleText: "In 90s" },
  ],
  [{ kind: "once", delayMinutes: 5 / 60 }, { runAt: "2025-03-03T08:00:05.000Z" }],
  [{ runAt: "2025-03-04T09:30+01:00" }, { kind: "once", scheduleText: "At 2025-03-04 09:30" }],
  [
    { kind: "interval", intervalMinutes: 120 },
    { intervalMs: 7_200_000, scheduleText: "Every 2h" },
  ],
  [
    { kind: "daily", timeOfDay: "09:05" },
    { kind: "cron", cronExpression: "5 9 * * *" },
  ],
  [{ kind: "weekdays", timeOfDay: "18:00" }, { cronExpression: "0 18 * * 1-5" }],
  [
    { kind: "weekly", timeOfDay: "9:00", daysOfWeek: ["sun", "wed", "mon"] },
    {
      cronExpression: "0 9 * * 1,3,7",
      scheduleText: "Mon, Wed, Sun 09:00",
      nextRunAt: "2025-03-05T08:00:00.000Z",
    },
  ],
  [
    { timeOfDay: "9:00", daysOfWeek: ["Monday", "weds", "fri"] },
    { scheduleText: "Mon, Wed, Fri 09:00" },
  ],
  [{ timeOfDay: "9:00", daysOfWeek: "tue, Thurs." }, { cronExpression: "0 9 * * 2,4" }],
  [{ kind: "cron", cronExpression: " */5 * * * * " }, { cronExpression: "*/5 * * * *" }],
  [
    { intervalMinutes: 30, prompt: " Go ", scheduleText: " Often " },
    { prompt: "Go", scheduleText: "Often" },
  ],
])("%j makes a schedule", (input, expected) => {
  expect(build(input)).toMatchObject(expected);
});

test.each([
  [{}, "Choose a date and time"],
  [{ kind: "hourly" }, "Choose when the task runs."],
  [{ kind: "once", runAt: "2025-03-03T08:00:00Z" }, "Choose a time in the future."],
  [{ kind: "once", delayMinutes: 0.05 }, "Choose a delay of at least 5 seconds."],
  [{ kind: "once", delayMinutes: 1e300 }, "Choose a delay"],
  [{ kind: "once", delayMinutes: "15" }, "Choose a delay"],
  [
    { kind: "interval", intervalMinutes: 9.999 / 60 },
    "Recurring interval must be at least 10 seconds.",
  ],
  [{ kind: "interval" }, "Recurring interval"],
  [{ kind: "daily", timeOfDay: "24:00" }, "Choose a time of day"],
  [{ kind: "weekly", timeOfDay: "09:00", daysOfWeek: [] }, "Choose at least one day"],
  [{ kind: "weekly", timeOfDay: "09:00", daysOfWeek: ["mon", "someday"] }, "Name the days"],
  [{ runAt: "2025-03-10" }, "Choose a date and time"],
  [{ runAt: "2025-04-31T09:00" }, "Choose a date and time"],
  [{ kind: "cron", cronExpression: " " }, "Cron schedule requires a 5-field cron expression."],
  [{ kind: "cron", cronExpression: "0 0 31 2 *" }, "Invalid 5-field cron expression."],
  [{ kind: "cron", cronExpression: "1,".repeat(4_000_000) }, "Invalid 5-field cron expression."],
])("%.80j is refused with a sentence for the user", (input, message) => {
  expect(() => build(input)).toThrow(message);
});
