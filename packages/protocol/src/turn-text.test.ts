import { expect, it } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import { activityText, stripGoalControlTokens } from "./turn-text.ts";

const agent = (text: string, status = "completed") => ({ type: "agentMessage", text, status });

it.each([
  ["what is meant to be shown", { type: "userMessage", displayText: "a", text: "b" }, "a"],
  [
    "the text parts of a message",
    {
      type: "userMessage",
      content: [{ type: "input_text", text: "a" }, { type: "image" }, { type: "text", text: "b" }],
    },
    "a\nb",
  ],
  ["no text", { type: "userMessage" }, ""],
  [
    "a user's own words, whatever they are",
    { type: "userMessage", text: "<function>{}</function> [GOAL_COMPLETE]" },
    "<function>{}</function> [GOAL_COMPLETE]",
  ],
  ["an answer without marks", agent("Done.\n\n\n[goal_complete] \n"), "Done."],
  ["an answer without half a mark", agent("Done. [GOAL_CO", "inProgress"), "Done."],
  ["an open bracket at the end", agent("See [GOAL_CO"), "See [GOAL_CO"],
  [
    "an answer without tool definitions",
    agent('Hi.\nYou can now use this tool. <function>\n{"a": {"b": 1}} </function>\nBye.'),
    "Hi.\nBye.",
  ],
  [
    "an answer without one-line definitions",
    agent('Hi. You can now use this tool. {"name": "}", "parameters": {"a": {"b": {}}}} Bye.'),
    "Hi. Bye.",
  ],
  [
    "an unfinished definition",
    agent('You can now use this tool. {"parameters": {\nBye.'),
    'You can now use this tool. {"parameters": {\nBye.',
  ],
])("shows %s", (_name, item, expected) => {
  expect(activityText(item)).toBe(expected);
});

it.each(["<function>{", "You can now use this tool.{", '\\"', " ", "}", "[GOAL_"])(
  "reads a megabyte of %j soon",
  (piece) => {
    const text = `You can now use this tool. {"${piece.repeat(1_000_000 / piece.length)}x`;
    const started = workTime();
    activityText(agent(text, "inProgress"));
    stripGoalControlTokens(text, true);
    expect(workTime() - started).toBeLessThan(4000);
  },
);
