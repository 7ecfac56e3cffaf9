import { expect, test } from "vitest";
import { questionAnswerValues, recordAnsweredQuestionItem, requestQuestions } from "./questions.ts";

const form = (properties: Record<string, unknown>, more = {}) => ({
  method: "mcpServer/elicitation/request",
  params: { requestedSchema: { properties }, ...more },
});

test.each([
  ["codex", "Keep both"],
  ["zundra-acp", "o0"],
  ["zundra-sdk", "o0"],
])("an option that %s offers is answered by %j", (adapter, value) => {
  const option = { id: "o0", label: "Keep both", description: "Slower", recommended: true };
  const asked = { header: " Merge ", question: "Which?", is_multi_select: true };
  const request = {
    method: "item/tool/requestUserInput",
    params: { adapter, questions: [{ ...asked, options: [option, "None"] }] },
  };
  expect(requestQuestions(request)).toEqual([
    {
      id: "q0",
      header: "Merge",
      question: "Which?",
      multiSelect: true,
      options: [
        { ...option, value },
        { value: "None", label: "None" },
      ],
    },
  ]);
});

test("a form of our own agent is a set of questions, in their order", () => {
  const properties = {
    q10: { title: "Last" },
    q2: { title: " Colours? ", type: "array", items: { enum: ["red"] } },
    q1: { title: "Which?", oneOf: [{ const: "a", title: "First" }] },
    q1_other: {},
  };
  expect(requestQuestions(form(properties))).toEqual([
    {
      id: "q1",
      question: "Which?",
      multiSelect: false,
      options: [{ id: "a", value: "a", label: "First" }],
      otherFieldKey: "q1_other",
    },
    {
      id: "q2",
      question: "Colours?",
      multiSelect: true,
      options: [{ id: "red", value: "red", label: "red" }],
    },
    { id: "q10", question: "Last", multiSelect: false, options: [] },
  ]);
});

const question = { title: "Which?" };

test.each([
  ["another field", form({ q1: question, q1_other: {}, notes: {} })],
  ["a question without text", form({ q1: question, q1_other: {}, q2: {} })],
  ["no sign that it asks questions", form({ q1: question })],
  ["an outside server", form({ q1: question, q1_other: {} }, { serverName: "shop" })],
  ["an address", form({ q1: question, q1_other: {} }, { mode: "url" })],
  ["nothing but an action", { method: "item/tool/requestApproval", params: {} }],
])("a request with %s asks no questions", (_, request) => {
  expect(requestQuestions(request)).toBeUndefined();
  expect(recordAnsweredQuestionItem({ items: [] }, { id: "r", ...request }, {})).toBeUndefined();
});

test("a secret answer reaches the agent and nobody who reads the transcript", () => {
  const request = {
    id: "7",
    method: "item/tool/requestUserInput",
    params: {
      itemId: "call-1",
      questions: [
        { id: "user", question: "User?" },
        { id: "password", question: "Password?", isSecret: true },
      ],
    },
  };
  const answer = {
    decision: "accept",
    answers: { user: "ada", password: "hunter2" },
    questionAnswers: { user: { text: "ada" }, password: { text: "hunter2" } },
  };
  const asked = { id: "call-1", type: "dynamicToolCall", parentToolUseId: "helper" };
  const item = recordAnsweredQuestionItem({ items: [asked] }, request, answer);

  expect(questionAnswerValues({ id: "password" }, answer)).toEqual(["hunter2"]);
  expect(JSON.stringify(item)).not.toContain("hunter2");
  expect(item).toMatchObject({
    ...asked,
    tool: "ask_question",
    status: "completed",
    questions: [{ answers: ["ada"] }, { answers: ["••••"] }],
  });
  const declined = recordAnsweredQuestionItem({ items: [] }, request, { decision: "cancel" });
  expect(declined).toMatchObject({ status: "declined", questions: [{ answers: [] }, {}] });
});

test.each([
  [{ sdkAnswers: { q1: { selectedOptionIds: ["a", "b"] } } }, ["a", "b"]],
  [{ answers: { q1: "yes" } }, ["yes"]],
  [{ content: { q1: ["red", "blue"] } }, ["red", "blue"]],
  [{ content: { q1_other: "green" } }, ["green"]],
  [{ decision: "accept" }, []],
])("the answer in %j", (answer, values) => {
  expect(questionAnswerValues({ id: "q1", otherFieldKey: "q1_other" }, answer)).toEqual(values);
});
