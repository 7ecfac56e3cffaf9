import { expect, test } from "vitest";
import {
  errorMarker,
  extractResetDuration,
  parseDurationText,
  zundraExecutorDiagnostic,
} from "./error-markers.ts";

test.each([
  ["Weekly quota reached. Resets in 2h30m.", "2h30m"],
  ["Your quota will reset after 1 day, 4 hours", "1d4h"],
  ['{"error":{"code":429,"retryDelay":"34.07s"}}', "34s"],
  ["Please wait 5 minutes and try again.", "5m"],
  ["Quota reached for 3h of video.", undefined],
  ["The quota resets on 3 March.", undefined],
  ["Retry in 500ms.", undefined],
])("the time until a quota resets, in %j", (text, duration) => {
  expect(extractResetDuration(text)).toBe(duration);
});

test("only the engine's own report, behind its warning sign, is a diagnostic", () => {
  expect(zundraExecutorDiagnostic("\n⚠️ Agent Executor Error: 429")).toBe(true);
  expect(zundraExecutorDiagnostic("agent executor error: 429")).toBe(false);
  expect(zundraExecutorDiagnostic("⚠ I saw an agent executor error:")).toBe(false);
});

test("a marker names its kind and, where there is one, its argument", () => {
  expect(errorMarker("quota")).toBe("[zundra:quota]");
  expect(errorMarker("quota", "2h30m")).toBe("[zundra:quota:2h30m]");
});

test.each([
  ["2h30m", "2h 30m"],
  ["90m", "1h 30m"],
  ["1d30m", "1d"],
  ["86400s", "1d"],
  ["45 S", "45s"],
  ["0s", undefined],
  ["tomorrow", undefined],
])("the duration %j is shown as %j", (text, shown) => {
  expect(parseDurationText(text)).toBe(shown);
});
