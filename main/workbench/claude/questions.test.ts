import { expect, test } from "vitest";
import { type ClaudeQuestion, refusalOf, replyTo, requestForUser } from "./questions.ts";

const asking = (tool_name: string, input: object = {}): ClaudeQuestion => ({
  id: "q",
  subtype: "can_use_tool",
  request: { tool_name, input },
});
const questions = ["Which?", "How?"].map((question) => ({ question }));
const choice = asking("AskUserQuestion", { questions });

const allowed = (updatedInput: object) => ({ response: { behavior: "allow", updatedInput } });
const denied = { response: { behavior: "deny", message: "The user declined this tool request." } };

test("a turn that may only look is refused changes, and nothing is allowed before it is decided", () => {
  expect(refusalOf(asking("Edit"), true)).toMatchObject({ response: { behavior: "deny" } });
  for (const question of [asking("Read", { file_path: "a" }), choice]) {
    expect(refusalOf(question, true)).toBeUndefined();
  }
  expect(refusalOf(asking("Edit"), false)).toBeUndefined();
  expect(refusalOf({ ...choice, subtype: "news" }, false)).toHaveProperty("error");
  expect(requestForUser(choice, "/project")).toMatchObject({
    method: "item/tool/requestUserInput",
    params: { questions: [{ id: "q0", question: "Which?", options: [] }, { id: "q1" }] },
  });
});

test.each([
  [asking("Read", { file_path: "/etc/hosts" }), { kind: "readElsewhere" }],
  [asking("Edit", { file_path: "a" }), { kind: "change", paths: ["/project/a"], isGuarded: true }],
  [asking("Bash", { command: "ls /" }), { kind: "runReading" }],
  [asking("Bash", { command: "make" }), { kind: "run" }],
  [
    asking("WebFetch", { url: "https://a.example" }),
    { kind: "openTold", addresses: ["https://a.example"] },
  ],
  [asking("mcp__zundra_tools__schedule_task", { action: "create" }), { kind: "toolAct" }],
  [asking("mcp__mail__read"), { kind: "useServer" }],
  [asking("Whatever"), { kind: "run" }],
  [choice, undefined],
])("%j wants leave for %j", (question, deed) => {
  expect(requestForUser(question, "/project").deed).toEqual(deed);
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
