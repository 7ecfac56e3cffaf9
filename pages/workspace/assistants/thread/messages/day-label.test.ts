import { expect, test, vi } from "vitest";
import { assistantDayLabel, isNewDay } from "./day-label.ts";

vi.stubGlobal("document", { documentElement: { lang: "en" } });

const words = (key: string) => key.replace("assistants.im.", "");

test.each([
  ["2026-06-10T00:05", "today"],
  ["2026-06-09T23:59", "yesterday"],
  ["2026-06-04T00:01", "Thursday"],
  ["2026-06-03T23:59", "Jun 3"],
  ["2025-12-31T08:00", "Dec 31, 2025"],
  ["", ""],
])("the day of %s is called %s", (time, label) => {
  expect(assistantDayLabel(time, words, new Date("2026-06-10T12:00"))).toBe(label);
});

test("a new day begins at midnight", () => {
  expect(isNewDay("2026-06-10T00:05", "2026-06-09T23:59")).toBe(true);
  expect(isNewDay("2026-06-10T23:59", "2026-06-10T00:05")).toBe(false);
  expect(isNewDay("2026-06-10T00:05", undefined)).toBe(true);
});
