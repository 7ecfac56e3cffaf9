import { expect, test } from "vitest";
import { skillSummary } from "./skill-summary.ts";

test.each([
  ["Mends\n  handles. And hinges.", "Mends handles."],
  ["Mends v1.2 handles", "Mends v1.2 handles"],
  ["Mends handles, use when one is loose. Always.", "Mends handles,"],
  ["Mends handles MANDATORY: glue", "Mends handles"],
  ["Use when a handle is loose", "Use when a handle is loose"],
  ["", ""],
])("%j becomes %j", (description, summary) => {
  expect(skillSummary(description)).toBe(summary);
});
