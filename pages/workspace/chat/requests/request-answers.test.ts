import { expect, test } from "vitest";
import { buildRequestAnswer, stepOutcome } from "./request-answers.ts";

const questions = [
  { id: "constructor", question: "Which?", options: [{ id: "o0", label: "Both" }] },
];
const ask = (adapter: string) => ({
  method: "item/tool/requestUserInput",
  params: { adapter, questions },
});
/** By question id, which an agent may have chosen badly. */
const given = <Value>(value: Value) => Object.fromEntries([["constructor", value]]);

test("a typed text goes before a choice, unless it is blank", () => {
  const chosen = given(["o0", "o1"]);
  expect(buildRequestAnswer(ask("zundra-acp"), given(" "), chosen, {})).toEqual({
    decision: "accept",
    answers: given("o0, o1"),
    questionAnswers: given({ selectedOptionIds: ["o0", "o1"] }),
  });
  expect(buildRequestAnswer(ask("zundra-sdk"), given("neither "), chosen, {})).toEqual({
    decision: "accept",
    answers: given("neither "),
    sdkAnswers: given({ text: "neither " }),
  });
  expect(() => buildRequestAnswer(ask("codex"), {}, {}, {})).toThrow(
    "Choose an answer for Which?.",
  );
});

const elicit = (properties: Record<string, unknown>, required: string[] = []) => ({
  method: "mcpServer/elicitation/request",
  params: { requestedSchema: { properties, required } },
});

test("answers to a set of questions go into the fields of its form", () => {
  const request = elicit({
    q1: { title: "A" },
    q1_other: {},
    q2: { title: "B", type: "array" },
  });
  const answer = buildRequestAnswer(request, { q1: " mine " }, { q1: "x", q2: "y" }, {});
  expect(answer.content).toEqual({ q1_other: "mine", q2: ["y"] });
});

const fields = {
  name: { title: "Your name" },
  age: { type: "integer", minimum: 1 },
  size: { type: "number", enum: [1, 2] },
  agree: { type: "boolean" },
};

test("a request without parameters is only accepted", () => {
  const accepted = { decision: "accept", content: {} };
  expect(buildRequestAnswer({ method: elicit({}).method }, {}, {}, {})).toEqual(accepted);
});

test("a form sends what was filled in, numbers as numbers and every switch", () => {
  const answer = buildRequestAnswer(elicit(fields), {}, {}, { age: "30", size: 2, name: "" });
  expect(answer.content).toEqual({ age: 30, size: 2, agree: false });
});

test.each([
  [{ name: "" }, "A value is required for Your name."],
  [{ name: "Ada", age: "2.5" }, "Invalid number for age."],
  [{ name: "Ada", age: "0" }, "Invalid number for age."],
])("a form with %j is refused", (values, message) => {
  expect(() => buildRequestAnswer(elicit(fields, ["name"]), {}, {}, values)).toThrow(message);
});

test("the dialog goes on question by question, and back to the first that was left out", () => {
  const three = ["q0", "q1", "q2"].map((id) => ({
    id,
    question: id,
    multiSelect: false,
    options: [],
  }));
  const outcome = (step: number, ...answered: string[]) =>
    stepOutcome(three, step, ({ id }) => answered.includes(id));
  expect(outcome(0, "q0")).toEqual({ kind: "next", step: 1 });
  expect(outcome(0)).toEqual({ kind: "missing", step: 0 });
  expect(outcome(2, "q0", "q2")).toEqual({ kind: "missing", step: 1 });
  expect(outcome(9, "q0", "q1", "q2")).toEqual({ kind: "submit", step: 2 });
  expect(stepOutcome([], 3, () => false)).toEqual({ kind: "submit", step: 0 });
});
