import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

const longestText = 16_000;
const mostChosen = 128;
const mostFields = 32;

/** The fields of a form; nothing for a form that nobody could fill in. */
export function formFields(schema: unknown): Fields | undefined {
  if (!isRecord(schema) || schema.type !== "object" || !isRecord(schema.properties)) {
    return undefined;
  }
  const count = Object.keys(schema.properties).length;
  return count > 0 && count <= mostFields ? schema.properties : undefined;
}

/** Gives the answer back when it fits the form. Fails with a sentence for the user. */
export function validateForm(schema: unknown, value: unknown): Fields {
  const properties = formFields(schema) ?? {};
  const answer = isRecord(value) ? value : {};
  if (Object.keys(answer).some((name) => !Object.hasOwn(properties, name))) {
    throw new Error("The answer includes an unknown field.");
  }
  const required = isRecord(schema) && Array.isArray(schema.required) ? schema.required : [];
  for (const [name, field] of Object.entries(properties)) {
    const given = Object.hasOwn(answer, name) ? answer[name] : undefined;
    if (given === undefined && !required.includes(name)) continue;
    if (given === undefined) throw new Error("Complete all required form fields.");
    if (!isRecord(field) || !fits(field, given)) throw new Error("A form field is invalid.");
  }
  return answer;
}

const limit = (value: unknown, otherwise: number) =>
  typeof value === "number" ? value : otherwise;

function fits(field: Fields, value: unknown): boolean {
  const { type, items } = field;
  const choices = choicesOf(field);
  if (choices && !choices.includes(value)) return false;
  switch (type) {
    case "string":
      return (
        typeof value === "string" &&
        value.length >= limit(field.minLength, 0) &&
        value.length <= limit(field.maxLength, longestText)
      );
    case "integer":
    case "number":
      return (
        (type === "integer" ? Number.isSafeInteger(value) : Number.isFinite(value)) &&
        (value as number) >= limit(field.minimum, -Infinity) &&
        (value as number) <= limit(field.maximum, Infinity)
      );
    case "boolean":
      return typeof value === "boolean";
    case "array": {
      const offered = isRecord(items) ? choicesOf(items) : undefined;
      return (
        Array.isArray(value) &&
        Boolean(offered?.length) &&
        value.length >= limit(field.minItems, 0) &&
        value.length <= limit(field.maxItems, mostChosen) &&
        new Set(value).size === value.length &&
        value.every((entry) => offered?.includes(entry))
      );
    }
    default:
      return false;
  }
}

const namedChoices = ({ oneOf, anyOf }: Fields) => oneOf ?? anyOf;

function choicesOf(schema: Fields): unknown[] | undefined {
  if (Array.isArray(schema.enum)) return schema.enum;
  const named = namedChoices(schema);
  return Array.isArray(named) ? recordsIn(named).map((choice) => choice.const) : undefined;
}

const question = /^q[1-9]\d*$/;
const other = /^q[1-9]\d*_other$/;

/** Whether a form is how the agent asks the user a few questions. */
export function isQuestionForm(properties: Fields): boolean {
  const names = Object.keys(properties);
  return (
    names.some((name) => other.test(name)) &&
    names.every((name) => question.test(name) || other.test(name))
  );
}

/** The questions of such a form with what the user has answered, as the transcript shows them. */
export function answeredQuestions(properties: Fields, content: Fields): Fields[] {
  const names = Object.keys(properties).filter((name) => question.test(name));
  names.sort((a, b) => Number(a.slice(1)) - Number(b.slice(1)));
  return names.flatMap((id) => {
    const field = isRecord(properties[id]) ? properties[id] : {};
    const title = textOf(field.title);
    if (!title.trim()) return [];
    const options = optionsOf(field);
    const typed = textOf(content[`${id}_other`]).trim();
    const given = content[id];
    const chosen = (Array.isArray(given) ? given : given === undefined ? [] : [given]).map(String);
    const labels = chosen.map((value) => options.find((option) => option.id === value)?.label);
    return {
      id,
      question: title,
      multiSelect: field.type === "array",
      options,
      answers: typed ? [typed] : chosen.map((value, index) => labels[index] ?? value),
    };
  });
}

function optionsOf(field: Fields): { id: string; label: string }[] {
  const { enumNames, items } = field;
  if (Array.isArray(field.enum)) {
    const names: unknown[] = Array.isArray(enumNames) ? enumNames : [];
    return field.enum.map((value: unknown, index) => ({
      id: String(value),
      label: textOf(names[index]) || String(value),
    }));
  }
  const list = field.type === "array" && isRecord(items) ? namedChoices(items) : field.oneOf;
  return recordsIn(list).map((choice) => ({
    id: String(choice.const),
    label: textOf(choice.title) || String(choice.const),
  }));
}

export const isAccepted = ({ decision }: RequestAnswer): boolean =>
  decision === "accept" || decision === "acceptForSession";
