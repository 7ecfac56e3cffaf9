import { expect, test } from "vitest";
import { buildGoalContinuePrompt, parseGoalOutcome } from "./goal-prompts.ts";
import { stripGoalControlTokens } from "./turn-text.ts";

test.each([
  ["Done.\n\nAll tests pass.\n[GOAL_COMPLETE]", { completed: true, summary: "All tests pass." }],
  ["[GOAL_COMPLETE]? No.\n\n \n[goal_continue] ", { completed: false, summary: "? No." }],
  ["[GOAL_CONTINUE]", { completed: false }],
  ["All done.", { completed: false }],
  [`${"a".repeat(600)}[GOAL_COMPLETE]`, { completed: true, summary: "a".repeat(500) }],
])("the last mark tells whether a goal is reached", (text, outcome) => {
  expect(parseGoalOutcome(text)).toEqual(outcome);
});

test("readers see none of the marks that agents are asked for", () => {
  const prompt = buildGoalContinuePrompt({ objective: "o", iteration: 2, maxIterations: 8 });
  const marks = prompt.match(/\[[A-Z_]+\]/g);
  expect(marks).toHaveLength(2);
  expect(stripGoalControlTokens(marks!.join(""), false)).toBe("");
});
