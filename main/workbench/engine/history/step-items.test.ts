import { expect, test } from "vitest";
import { zundraTaskItems } from "./step-items.ts";

const done = "CORTEX_STEP_STATUS_DONE";
const failed = "CORTEX_STEP_STATUS_ERROR";

test.each<[string, Record<string, unknown>, object[]]>([
  [
    "words and thoughts",
    { status: done, plannerResponse: { thinking: "Hm.", response: "Yes.", signature: "secret" } },
    [
      { id: "task:c:0:reasoning", type: "reasoning", status: "completed", summary: ["Hm."] },
      { id: "task:c:0:text", type: "agentMessage", status: "completed", text: "Yes." },
    ],
  ],
  [
    "a thought that is kept back, and words that were changed",
    {
      plannerResponse: {
        thinking: "Hm.",
        thinkingRedacted: true,
        response: "a",
        modifiedResponse: "b",
      },
    },
    [{ id: "task:c:0:text", type: "agentMessage", status: "inProgress", text: "b" }],
  ],
  [
    "a call with arguments that can't be read",
    { status: failed, metadata: { toolCall: { id: "1", name: "look", argumentsJson: "{" } } },
    [{ tool: "look", callId: "1", arguments: {}, error: "Zundra could not complete this action." }],
  ],
  [
    "a call that ran a command",
    {
      status: done,
      metadata: { toolCall: { id: "1", name: "run_command", argumentsJson: "{}" } },
      runCommand: { commandLine: "ls", combinedOutput: { full: "beds.txt" } },
    },
    [{ type: "commandExecution", callId: "1", command: "ls", aggregatedOutput: "beds.txt" }],
  ],
  [
    "a command that the user has refused",
    { status: failed, runCommand: { commandLine: "rm a", userRejected: true, stdout: "x" } },
    [{ type: "commandExecution", command: "rm a", status: "declined", aggregatedOutput: "x" }],
  ],
  [
    "a skill that was read",
    { status: done, viewFile: { absolutePathUri: "/s/SKILL.md", content: "Be kind." } },
    [{ tool: "view_file", skillReference: { name: "Skill", filePath: "/s/SKILL.md" } }],
  ],
  [
    "answers, chosen and written",
    {
      status: done,
      askQuestion: {
        questions: [
          {
            question: "Which?",
            options: [{ id: "a", text: "A" }, "B"],
            selectedOptionIds: ["a", "z"],
          },
          { question: "Why?", selectedOptionIds: ["a"], writeInResponse: " So. ", skipped: true },
        ],
      },
    },
    [
      {
        tool: "ask_question",
        questions: [
          { id: "q0", options: [{ id: "a", label: "A" }, { label: "B" }], answers: ["A", "z"] },
          { id: "q1", answers: ["So."], skipped: true },
        ],
      },
    ],
  ],
  [
    "a failure without work",
    { status: failed, error: { message: "private" } },
    [{ type: "agentError", error: "Zundra could not complete this part of the task." }],
  ],
  ["nothing that could be shown", { status: done, somethingNew: { token: "secret" } }, []],
])("a helper's step is told without the engine's private words: %s", (_name, step, items) => {
  const told = zundraTaskItems("c", [step]);
  expect(told).toMatchObject(items);
  expect(JSON.stringify(told)).not.toMatch(/secret|private/);
});
