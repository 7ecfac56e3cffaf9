import { expect, test } from "vitest";
import { googleTime } from "./google-apps.ts";

test.each([
  ["2027-03-01", "Mar 1, 2027"],
  ["2027-03-01T00:00:00.000Z", "Mar 1, 2027"],
  ["2027-03-01T09:30:00", "Mar 1, 2027, 9:30 AM"],
  ["needsAction", ""],
  ["completed", "completed"],
])("%s is shown as %j", (given, shown) => {
  // Newer browsers put a narrow space before "AM".
  expect(googleTime(given, "en").replaceAll("\u202F", " ")).toBe(shown);
});
