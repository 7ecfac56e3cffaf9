import { isSdkAdapter } from "./engine-identity.ts";
import type { PendingRequest } from "./records/requests.ts";
import type { TurnItem } from "./records/turn.ts";
import { isRecord } from "./values.ts";

type Fields = Record<string, unknown>;
type AskingRequest = Pick<PendingRequest, "method"> & { params?: Fields | undefined };

export interface RequestOption {
  id?: string;
  /** What a selection stores and sends. */
  value: string;
  label: string;
  description?: string;
  recommended?: boolean;
}

/** One question of an agent, whichever way it asked. */
export interface RequestQuestion {
  /** The key of its answer. */
  id: string;
  /** A few words above the question. */
  header?: string;
  question: string;
  multiSelect: boolean;
  /** The answer is nobody's business but the agent's. */
  isSecret?: boolean;
  options: RequestOption[];
  /** Of a question that came as a form: the field for an answer in the user's own words. */
  otherFieldKey?: string;
}

/** The questions that a request asks; nothing when it is an approval or a form. */
export function requestQuestions({
  method,
  params = {},
}: AskingRequest): RequestQuestion[] | undefined {
  if (method === "item/tool/requestUserInput") return askedQuestions(params);
  return method === "mcpServer/elicitation/request" ? elicitationQuestions(params) : undefined;
}

function askedQuestions({ questions, adapter }: Fields): RequestQuestion[] {
  if (!Array.isArray(questions)) return [];
  const answersById = isSdkAdapter(adapter) || adapter === "zundra-acp";
  return questions.flatMap((asked, index) => {
    if (!isRecord(asked)) return [];
    const header = textOf(asked.header).trim();
    const options = Array.isArray(asked.options) ? asked.options : [];
    return {
      id: textOf(asked.id ?? `q${index}`),
      ...(header && { header }),
      question: textOf(asked.question) || header,
      multiSelect: Boolean(asked.multiSelect ?? asked.is_multi_select),
      ...(Boolean(asked.isSecret) && { isSecret: true }),
      options: options.map((option) => requestOption(option, answersById)),
    };
  });
}

function requestOption(option: unknown, answersById: boolean): RequestOption {
  if (!isRecord(option)) return { value: textOf(option), label: textOf(option) };
  const label = textOf(option.label ?? option.text);
  const id = option.id == null ? undefined : textOf(option.id);
  return {
    ...(id !== undefined && { id }),
    value: (answersById ? id : undefined) ?? label,
    label,
    ...(typeof option.description === "string" && { description: option.description }),
    ...(typeof option.recommended === "boolean" && { recommended: option.recommended }),
  };
}

function textOf(value: unknown): string {
  const isPlain =
    typeof value === "string" || typeof value === "number" || typeof value === "boolean";
  return isPlain ? String(value) : "";
}

/** Whether a form's message only says that questions follow. */
export function isGenericQuestionMessage(text: unknown): boolean {
  return typeof text === "string" && /^\s*the agent has (?:a|\d+) questions?\.\s*$/i.test(text);
}

const questionField = /^q[1-9]\d*$/;
const otherField = /^q[1-9]\d*_other$/;

/**
 * Our own agent asks through forms too, with a field "q1" for each question and perhaps "q1_other"
 * for an answer in the user's own words. Any other form gives nothing.
 */
export function elicitationQuestions(params: Fields | undefined): RequestQuestion[] | undefined {
  if (!params || params.mode === "url" || params.serverName) return undefined;
  const properties = isRecord(params.requestedSchema) ? params.requestedSchema.properties : {};
  if (!isRecord(properties)) return undefined;

  const names = Object.keys(properties);
  const asksQuestions =
    params.toolName === "ask_question" ||
    names.some((name) => otherField.test(name)) ||
    isGenericQuestionMessage(params.message);
  const isPlainForm = names.some((name) => !questionField.test(name) && !otherField.test(name));
  const ids = names
    .filter((name) => questionField.test(name))
    .toSorted((a, b) => Number(a.slice(1)) - Number(b.slice(1)));
  if (!asksQuestions || isPlainForm || ids.length === 0) return undefined;

  const questions = ids.flatMap((id) => formQuestion(id, properties) ?? []);
  return questions.length === ids.length ? questions : undefined;
}

function formQuestion(id: string, properties: Fields): RequestQuestion | undefined {
  const schema = properties[id];
  const question = isRecord(schema) ? textOf(schema.title).trim() : "";
  if (!isRecord(schema) || !question) return undefined;
  const otherFieldKey = `${id}_other`;
  return {
    id,
    question,
    multiSelect: schema.type === "array",
    options: (schemaOptions(schema) ?? []).map(({ value, label }) => ({
      id: textOf(value),
      value: textOf(value),
      label,
    })),
    ...(Object.hasOwn(properties, otherFieldKey) && { otherFieldKey }),
  };
}

/** The fixed choices of a form's field; nothing when it takes any value. */
export function schemaOptions(schema: Fields): { value: unknown; label: string }[] | undefined {
  const items = isRecord(schema.items) ? schema.items : {};
  const names = Array.isArray(schema.enumNames) ? schema.enumNames : [];
  if (Array.isArray(schema.enum)) {
    return schema.enum.map((value, index) => ({ value, label: textOf(names[index] ?? value) }));
  }
  if (Array.isArray(schema.oneOf)) return schema.oneOf.filter(isRecord).map(constantOption);
  if (Array.isArray(items.enum)) {
    return items.enum.map((value) => ({ value, label: textOf(value) }));
  }
  return Array.isArray(items.anyOf) ? items.anyOf.filter(isRecord).map(constantOption) : undefined;
}

const constantOption = (option: Fields) => ({
  value: option.const,
  label: textOf(option.title ?? option.const),
});

/** Stands for a value that only the agent may know. */
export const secretMask = "••••";

/**
 * The transcript's item for an answered or declined question; nothing when the request asked none.
 * It takes the place of the call among `items` that asked, if there is one.
 */
export function recordAnsweredQuestionItem(
  { items }: { items: readonly TurnItem[] },
  request: AskingRequest & Pick<PendingRequest, "id">,
  answer: Fields,
): TurnItem | undefined {
  const asked = requestQuestions(request);
  if (!asked?.length) return undefined;

  const isDeclined = answer.decision === "decline" || answer.decision === "cancel";
  const questions = asked.map((question) => {
    const answers = isDeclined ? [] : questionAnswerValues(question, answer);
    return { ...question, answers: question.isSecret ? answers.map(() => secretMask) : answers };
  });
  const { itemId } = request.params ?? {};
  const id = typeof itemId === "string" && itemId ? itemId : `question-${request.id}`;
  return {
    ...items.find((item) => item.id === id),
    id,
    type: "dynamicToolCall",
    name: "ask_question",
    tool: "ask_question",
    status: isDeclined ? "declined" : "completed",
    questions,
    arguments: { questions },
    result: { questions },
  };
}

/** What the user answered to one question: chosen options, or one text of his own. */
export function questionAnswerValues(
  { id, otherFieldKey }: { id: string; otherFieldKey?: string },
  answer: Fields,
): string[] {
  const detail = fieldOf(answer.questionAnswers ?? answer.sdkAnswers, id);
  const given = isRecord(detail)
    ? (detail.text ?? detail.selectedOptionIds)
    : (fieldOf(answer.answers, id) ??
      fieldOf(answer.content, otherFieldKey ?? id) ??
      fieldOf(answer.content, id));
  return [given].flat().map(textOf).filter(Boolean);
}

const fieldOf = (record: unknown, key: string) =>
  isRecord(record) && Object.hasOwn(record, key) ? record[key] : undefined;
