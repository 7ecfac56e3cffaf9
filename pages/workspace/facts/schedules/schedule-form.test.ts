import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { understoodTiming } from "../../schedules/understood-timing.ts";
import {
  changesOf,
  detectTiming,
  emptyForm,
  formatScheduleTime,
  isScheduleFormValid,
  parseTimeText,
  scheduleFormFromTask,
  scheduleTimingChanged,
  structuredScheduleFromForm,
  structuredScheduleFromParse,
} from "./schedule-form.ts";

beforeEach(() => {
  vi.stubEnv("TZ", "Europe/Berlin");
  vi.useFakeTimers({ now: new Date("2025-03-28T09:00:00Z"), toFake: ["Date"] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test.each([
  [
    { kind: "cron", cronExpression: "30 8 * * *" },
    { cadence: "daily", time: "08:30" },
  ],
  [
    { kind: "cron", cronExpression: "0 9 * * 1-5" },
    { cadence: "weekdays", time: "09:00" },
  ],
  [{ kind: "cron", cronExpression: "0 9 * * 5,1,7,0" }, { days: ["fri", "mon", "sun"] }],
  [
    { kind: "cron", cronExpression: "0 9 1 * *" },
    { cadence: "cron", cron: "0 9 1 * *" },
  ],
  [
    { kind: "interval", intervalMs: 5_400_000 },
    { cadence: "interval", interval: "90" },
  ],
  [
    { kind: "once", delayMs: 90_000 },
    { onceMode: "delay", delay: "1.5" },
  ],
  [{ kind: "once", runAt: "2025-03-31T07:00:00Z" }, { date: "2025-03-31T09:00" }],
] as const)("the form shows %j in its own fields", (task, fields) => {
  const form = scheduleFormFromTask(task);
  expect(form).toMatchObject(fields);
  const input = structuredScheduleFromForm({ ...form, prompt: " Check   it " });
  expect(input).toMatchObject({ prompt: "Check   it", title: "Check it", kind: form.cadence });
  expect(scheduleTimingChanged(form, { ...form, prompt: "Other" })).toBe(false);
});

test("a saved form sends what its user has changed, so that changes of others stay", () => {
  const before = scheduleFormFromTask({ kind: "cron", cronExpression: "30 8 * * *", prompt: "Go" });
  expect(changesOf(before, { ...before, prompt: "Go " })).toEqual({});
  expect(changesOf(before, { ...before, title: "Walk" })).toEqual({ title: "Walk" });
  const later = { kind: "daily", timeOfDay: "18:00" };
  expect(changesOf(before, { ...before, time: "18:00" })).toEqual(later);
});

test("a line with a time sends what it says, and one without sends no time", () => {
  const parse = detectTiming("every 30 minutes check the build");
  expect(structuredScheduleFromParse(parse as never)).toEqual({
    kind: "interval",
    intervalMinutes: 30,
    scheduleText: "Every 30m",
    prompt: "check the build",
    title: "check the build",
  });
  for (const line of ["every weekday at nine check it", "tomorrow at 9 standup", "daily at 9 x"]) {
    expect(detectTiming(line)).toBeUndefined();
  }
  expect(detectTiming("every 99999999999999 weeks x")).toBe("invalid");
  const form = { ...emptyForm(), prompt: "Check it" };
  expect(structuredScheduleFromForm(form)).not.toHaveProperty("kind");
  expect(isScheduleFormValid(form, true)).toBe(false);
});

test.each([
  [understoodTiming("every day check the tests at 17:30"), false],
  [{ cadence: "once", delay: "0.05" }, false],
  [{ cadence: "once", delay: "" }, false],
  [{ cadence: "once", onceMode: "date", date: "2025-03-28T09:59" }, false],
  [{ cadence: "once", onceMode: "date", date: "2025-03-28T10:01" }, true],
  [{ cadence: "interval", interval: "0.1" }, false],
  [{ cadence: "interval", interval: "0.17" }, true],
  [{ cadence: "weekly", days: [] }, false],
] as const)("a form with %j can be saved: %s", (fields, expected) => {
  expect(isScheduleFormValid({ ...emptyForm(), ...fields }, true)).toBe(expected);
});

test.each([
  ["every weekday at nine, check the tests", { cadence: "weekdays", time: "09:00" }],
  ["check the tests every day at 5:30 pm", { cadence: "daily", time: "17:30" }],
  ["daily at 9 check the tests", { cadence: "daily", time: "09:00" }],
  ["On Mondays and Fridays check the tests", { cadence: "weekly", days: ["mon", "fri"] }],
  ["tomorrow at 9 check the tests", { cadence: "once", date: "2025-03-29T09:00" }],
  ["check the tests", { prompt: "check the tests" }],
])("of %j the form knows what was understood", (line, fields) => {
  const understood = understoodTiming(line);
  expect(understood).toMatchObject(fields);
  expect(understood.prompt).toBe("check the tests");
});

test("times are written and read as people do", () => {
  expect(parseTimeText(" 9 : 5 ")).toBe("09:05");
  expect(parseTimeText("24:00")).toBeUndefined();
  expect(formatScheduleTime("2025-03-31T07:00:00Z", "en")).toBe("Mar 31, 09:00");
  expect(formatScheduleTime("2026-03-31T07:00:00Z", "en")).toBe("Mar 31, 2026, 09:00");
  expect(formatScheduleTime(undefined, "en")).toBe("");
});
