import { expect, test } from "vitest";
import { reportedTokenCounts, reportedUsage } from "./reported-tokens.ts";

test.each([
  [
    "the Gemini API",
    { promptTokenCount: 10, candidatesTokenCount: 4, thoughtsTokenCount: 3, totalTokenCount: 17 },
    { input: 10, output: 7, reasoning: 3, total: 17 },
  ],
  [
    "the Gemini API without a total",
    { total_input_tokens: 10, total_output_tokens: 4, total_thought_tokens: 3 },
    { input: 10, output: 7, reasoning: 3, total: 17 },
  ],
  ["output that lacks its thoughts", { candidatesTokenCount: 4 }, undefined],
  [
    "Claude Code",
    {
      input_tokens: 2,
      cache_read_input_tokens: 30,
      cache_creation_input_tokens: 8,
      output_tokens: 5,
    },
    { input: 40, output: 5, cachedInput: 30, cacheCreation: 8, total: 45 },
  ],
  [
    "Claude Code with an unknown share of cached input",
    { input_tokens: 2, cache_read_input_tokens: null, output_tokens: 5 },
    { output: 5 },
  ],
  [
    "a turn's own record",
    { reported: { inputTokens: 3, outputTokens: 4 } },
    { input: 3, output: 4, total: 7 },
  ],
  [
    "a chat completion",
    { raw: { prompt_tokens: 3, completion_tokens: 4 } },
    { input: 3, output: 4, total: 7 },
  ],
  ["a thread's total", { total: { inputTokens: 3 }, last: { inputTokens: 1 } }, undefined],
  ["no counts", { inputTokens: -1, outputTokens: 1.5, totalTokens: "9" }, undefined],
])("reads %s", (_name, report, counters) => {
  expect(reportedTokenCounts(report)).toEqual(counters);
});

test("a turn keeps what an outside agent reported", () => {
  const report = { input_tokens: 2, cache_read_input_tokens: 30, output_tokens: 5 };
  const counts = { inputTokens: 32, outputTokens: 5, cachedInputTokens: 30 };
  expect(reportedUsage(report)).toEqual({ reported: counts });
  expect(reportedUsage({ last: report })).toEqual({ last: counts });
  expect(reportedUsage({ used: 5 })).toEqual({ raw: { used: 5 } });
  expect(reportedUsage(null)).toBeUndefined();
  expect(reportedTokenCounts(reportedUsage(report))).toMatchObject({ input: 32, total: 37 });
});
