import { expect, test } from "vitest";
import { type ClaudeQuestion, replyAtOnce, replyTo, requestForUser } from "./questions.ts";

const asking = (tool_name: string, input: object = {}): ClaudeQuestion => ({
  id: "q",
  subtype: "can_use_tool",
  request: { tool_name, input },
});
const questions = ["Which?", "How?"].map((question) => ({ question }));
const choice = asking("AskUserQuestion", { questions });

const allowed = (updatedInput: object) => ({ response: { behavior: "allow", updatedInput } });
const denied = { response: { behavior: "deny", message: "The user declined this tool request." } };

test("a turn that may only look asks nobody, but for the agent's own questions", () => {
  expect(replyAtOnce(asking("Read", { file_path: "a" }), true)).toEqual(
    allowed({ file_path: "a" }),
  );
  expect(replyAtOnce(asking("Edit"), true)).toMatchObject({ response: { behavior: "deny" } });
  expect(replyAtOnce(choice, true)).toBeUndefined();
  expect(replyAtOnce(asking("Edit"), false)).toBeUndefined();
  expect(replyAtOnce({ ...choice, subtype: "news" }, false)).toHaveProperty("error");
  expect(requestForUser(choice, "/project")).toMatchObject({
    method: "item/tool/requestUserInput",
    params: { questions: [{ id: "q0", question: "Which?", options: [] }, { id: "q1" }] },
  });
});

test.each([
  [asking("Bash", { command: "ls" }), { decision: "acceptForSession" }, allowed({ command: "ls" })],
  [asking("Bash"), {}, denied],
  [asking("Bash"), { answers: { q0: "yes" } }, denied],
  [
    choice,
    { questionAnswers: { q0: { text: "A" }, q1: { selectedOptionIds: ["B", "C"] } } },
    allowed({ questions, answers: { "Which?": "A", "How?": "B, C" } }),
  ],
  [choice, { answers: { q0: "A", q1: " " } }, denied],
  [choice, { decision: "decline", answers: { q0: "A", q1: "B" } }, denied],
  [
    { id: "q", subtype: "elicitation", request: {} },
    { decision: "accept", content: { name: "Ada" } },
    { response: { action: "accept", content: { name: "Ada" } } },
  ],
] as const)("%j answered by %j", (question, answer, reply) => {
  expect(replyTo(question, answer as Parameters<typeof replyTo>[1])).toEqual(reply);
});
