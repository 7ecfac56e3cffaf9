import { expect, test } from "vitest";
import { questionResultOf, splitAnswerValues } from "./question-entries.ts";

const colours = { question: "Which colours?", multiSelect: true, options: ["Red", "Blue, pale"] };
const call = (fields: object) => ({ type: "dynamicToolCall", tool: "ask_question", ...fields });

test.each([
  ["recorded with the question", { questions: [{ ...colours, answers: ["Red"] }] }, ["Red"]],
  [
    "written below the call",
    { arguments: { questions: [colours] }, result: "A1: Blue, pale, Red" },
    ["Blue, pale", "Red"],
  ],
  [
    "given by the words of the question",
    { arguments: { questions: [colours], answers: { "Which colours?": ["Green"] } } },
    ["Green"],
  ],
])("an answer is found where it is %s", (_place, fields, expected) => {
  const [entry] = questionResultOf(call(fields));
  expect(entry?.answers.map(({ title }) => title)).toEqual(expected);
  expect(entry?.options.some(({ selected }) => selected)).toBe(!expected.includes("Green"));
});

test("who skips a question gives no answer", () => {
  const asked = { arguments: { questions: [{ question: "" }, { question: "Name?" }] } };
  expect(questionResultOf(call({ ...asked, result: "A2: User Skipped" }))).toMatchObject([
    { id: "q1", question: "Name?", answers: [], skipped: true },
  ]);
  expect(questionResultOf(call({ ...asked, status: "declined" }))[0]?.skipped).toBe(true);
});

test("labels with commas are found whole", () => {
  expect(splitAnswerValues("a, b, c, other", ["a", "a, b", "c"])).toEqual(["a, b", "c", "other"]);
});
