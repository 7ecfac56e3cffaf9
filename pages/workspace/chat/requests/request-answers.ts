import { isSdkAdapter } from "@zundra/protocol/engine-identity";
import { elicitationQuestions, requestQuestions, schemaOptions } from "@zundra/protocol/questions";
import type { RequestQuestion } from "@zundra/protocol/questions";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import { isRecord } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

/** By question id: one value, or a list where several may be chosen. */
export type Selections = Readonly<Record<string, string | readonly string[] | undefined>>;
/** By question id, as typed. */
export type TypedTexts = Readonly<Record<string, string | undefined>>;

/** What the main process receives when the user accepts a request. */
export interface RequestAnswer {
  decision: "accept";
  answers?: Record<string, string>;
  /** The same in detail: what was typed, or the ids of what was chosen. */
  questionAnswers?: Record<string, AnswerDetail>;
  sdkAnswers?: Record<string, AnswerDetail>;
  /** The values of a form. */
  content?: Fields;
}
type AnswerDetail = { text: string } | { selectedOptionIds: string[] };

/** Where the dialog goes when the user wants to go on from question `step`. */
export function stepOutcome(
  questions: readonly RequestQuestion[],
  step: number,
  isAnswered: (question: RequestQuestion) => boolean,
): { kind: "submit" | "next" | "missing"; step: number } {
  const last = questions.length - 1;
  const current = Math.max(0, Math.min(step, last));
  if (current < last) {
    return isAnswered(questions[current]!)
      ? { kind: "next", step: current + 1 }
      : { kind: "missing", step: current };
  }
  const missing = questions.findIndex((question) => !isAnswered(question));
  return missing < 0 ? { kind: "submit", step: current } : { kind: "missing", step: missing };
}

/** The answer to an accepted request; throws a sentence for the user when something is missing. */
export function buildRequestAnswer(
  request: Pick<PendingRequest, "method"> & Partial<Pick<PendingRequest, "params">>,
  typed: TypedTexts,
  selections: Selections,
  formValues: Fields,
): RequestAnswer {
  const { method, params = {} } = request;
  if (method === "item/tool/requestUserInput") {
    return answerQuestions(requestQuestions(request) ?? [], params.adapter, typed, selections);
  }
  if (method !== "mcpServer/elicitation/request" || params.mode === "url") {
    return { decision: "accept" };
  }
  const questions = elicitationQuestions(params);
  const isAnswered = Object.keys(typed).length > 0 || Object.keys(selections).length > 0;
  const content =
    questions && isAnswered
      ? questionContent(questions, typed, selections)
      : formContent(params.requestedSchema, formValues);
  return { decision: "accept", content };
}

function answerQuestions(
  questions: readonly RequestQuestion[],
  adapter: unknown,
  typed: TypedTexts,
  selections: Selections,
): RequestAnswer {
  const details = questions.map((question): [string, AnswerDetail] => {
    const text = own(typed, question.id);
    if (text?.trim()) return [question.id, { text }];
    const selectedOptionIds = selected(selections, question);
    if (selectedOptionIds.length === 0) throw missingAnswer(question);
    return [question.id, { selectedOptionIds }];
  });
  const texts = details.map(([id, detail]) => [
    id,
    "text" in detail ? detail.text : detail.selectedOptionIds.join(", "),
  ]);
  return {
    decision: "accept",
    answers: Object.fromEntries(texts),
    [isSdkAdapter(adapter) ? "sdkAnswers" : "questionAnswers"]: Object.fromEntries(details),
  };
}

function questionContent(
  questions: readonly RequestQuestion[],
  typed: TypedTexts,
  selections: Selections,
): Fields {
  const values = questions.map((question) => {
    const text = own(typed, question.id)?.trim();
    if (text) return [question.otherFieldKey ?? question.id, text];
    const chosen = selected(selections, question);
    if (chosen.length === 0) throw missingAnswer(question);
    return [question.id, question.multiSelect ? chosen : chosen[0]];
  });
  return Object.fromEntries(values);
}

const selected = (selections: Selections, { id }: RequestQuestion) =>
  [own(selections, id) ?? []].flat().filter((value) => value.trim() !== "");

const missingAnswer = ({ header, question }: RequestQuestion) =>
  new Error(`Choose an answer for ${header || question || "this question"}.`);

/** Agents choose the keys, so one may be the name of something that every object inherits. */
const own = <Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(record, key) ? record[key] : undefined;

function formContent(requested: unknown, formValues: Fields): Fields {
  const schema = isRecord(requested) ? requested : {};
  const properties = isRecord(schema.properties) ? schema.properties : {};
  const required = Array.isArray(schema.required) ? schema.required : [];
  const values = Object.entries(properties).flatMap(([name, property]) => {
    const field = isRecord(property) ? property : {};
    const title = typeof field.title === "string" && field.title ? field.title : name;
    const value = own(formValues, name);
    if (field.type === "boolean") return [[name, Boolean(value)]];
    const isEmpty = value == null || value === "" || (Array.isArray(value) && value.length === 0);
    if (!isEmpty) return [[name, fieldValue(field, value, title)]];
    if (required.includes(name)) throw new Error(`A value is required for ${title}.`);
    return [];
  });
  return Object.fromEntries(values);
}

/** Numbers are typed as text, but for those that were chosen from a list. */
function fieldValue(field: Fields, value: unknown, title: string): unknown {
  const isNumber = field.type === "number" || field.type === "integer";
  if (!isNumber || schemaOptions(field)) return value;

  const number = Number(value);
  const { minimum = -Infinity, maximum = Infinity } = field;
  const isValid =
    Number.isFinite(number) &&
    (field.type === "number" || Number.isInteger(number)) &&
    number >= Number(minimum) &&
    number <= Number(maximum);
  if (!isValid) throw new Error(`Invalid number for ${title}.`);
  return number;
}
