import { expect, test } from "vitest";
import { answeredQuestions, formFields, isQuestionForm, validateForm } from "./forms.ts";

const schema = {
  type: "object",
  required: ["name"],
  properties: {
    name: { type: "string", minLength: 2 },
    age: { type: "integer", minimum: 0, maximum: 200 },
    colour: { type: "string", oneOf: [{ const: "red" }, { const: "blue" }] },
    beds: { type: "array", maxItems: 2, items: { type: "string", enum: ["a", "b", "c"] } },
    odd: { type: "date" },
  },
};

const invalid = "A form field is invalid.";

test.each<[object, string]>([
  [{ age: 1 }, "Complete all required form fields."],
  [{ name: "Ada", more: 1 }, "The answer includes an unknown field."],
  [{ name: "A" }, invalid],
  [{ name: "A".repeat(16_001) }, invalid],
  [{ name: "Ada", age: 1.5 }, invalid],
  [{ name: "Ada", age: 201 }, invalid],
  [{ name: "Ada", colour: "green" }, invalid],
  [{ name: "Ada", beds: ["a", "a"] }, invalid],
  [{ name: "Ada", beds: ["a", "b", "c"] }, invalid],
  [{ name: "Ada", beds: ["d"] }, invalid],
  [{ name: "Ada", odd: "today" }, invalid],
])("the answer %j doesn't fit its form", (answer, problem) => {
  expect(() => validateForm(schema, answer)).toThrow(problem);
});

test("an answer that fits comes back as it is", () => {
  const answer = { name: "Ada", age: 36, colour: "red", beds: ["a", "c"] };
  expect(validateForm(schema, answer)).toBe(answer);
});

const fields = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`f${index}`, {}]));

test("nobody is shown a form that can't be filled in", () => {
  const sizes = [0, 32, 33].map((count) => ({ type: "object", properties: fields(count) }));
  expect(sizes.map((form) => formFields(form) !== undefined)).toEqual([false, true, false]);
});

test("questions show what was chosen, or typed instead", () => {
  const properties = {
    q2: { title: "Beds?", type: "array", items: { anyOf: [{ const: 1, title: "One" }] } },
    q1: { title: "Colour?", enum: ["r", "b"], enumNames: ["Red", "Blue"] },
    q1_other: { type: "string" },
    q10: { title: "Why?" },
  };
  expect([isQuestionForm(properties), isQuestionForm({ q1: {} })]).toEqual([true, false]);
  const content = { q1: "b", q2: ["1"], q10: "So", q1_other: " " };
  const answers = answeredQuestions(properties, content).map(({ answers: given }) => given);
  expect(answers).toEqual([["Blue"], ["One"], ["So"]]);
  const typed = answeredQuestions(properties, { q1: "b", q1_other: " Green " });
  expect(typed[0]).toMatchObject({ answers: ["Green"], multiSelect: false });
});
