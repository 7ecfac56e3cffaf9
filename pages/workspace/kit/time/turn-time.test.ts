import { expect, test, vi } from "vitest";
import { durationParts, formatTurnTime } from "./turn-time.ts";

vi.stubGlobal("document", { documentElement: { lang: "en" } });

test.each([
  [0.4, "<1s"],
  [41, "41s"],
  [3725, "1h 2m 5s"],
  [3605, "1h 5s"],
])("%s seconds are told as %s", (seconds, text) => {
  expect(durationParts(new Date(0).toISOString(), new Date(seconds * 1000).toISOString())).toBe(
    text,
  );
});

test("a turn that runs has a duration only for who tells the time", () => {
  const start = new Date(1000).toISOString();
  expect(durationParts(start, undefined, 4000)).toBe("3s");
  expect(durationParts(start, "")).toBeUndefined();
  expect(durationParts(start, new Date(0).toISOString())).toBeUndefined();
});

test.each([
  ["2026-06-10T09:05", "09:05"],
  ["2026-06-09T23:59", "Yesterday 23:59"],
  ["2026-06-05T08:00", "Fri 08:00"],
  ["2026-01-02T08:00", "Jan 2, 08:00"],
  ["2025-12-31T08:00", "Dec 31, 2025, 08:00"],
])("the time %s is told as %s", (time, text) => {
  expect(formatTurnTime(time, new Date("2026-06-10T12:00"))?.short).toBe(text);
});
