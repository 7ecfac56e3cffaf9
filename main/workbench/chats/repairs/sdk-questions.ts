import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import type { SdkStep, SdkTranscript, StepId } from "./sdk-transcripts.ts";

/** The question that was saved as a plain message, as a question again; nothing when it was none. */
export function rebuildQuestion({ steps }: SdkTranscript, id: StepId): TurnItem | undefined {
  const answered = steps.find(
    ({ type, step_index }) => type === "ASK_QUESTION" && step_index === id.index,
  );
  if (!answered) return undefined;
  const answers = readAnswers(answered.content);
  const questions = findAskedQuestions(steps, id.index)
    .map((question, index) => describeQuestion(question, index, answers.get(index) ?? []))
    .filter(({ question }) => question !== "");
  if (questions.length === 0) return undefined;
  return {
    id: `sdk-question-${id.sessionId}:${id.index}`,
    type: "dynamicToolCall",
    name: "ask_question",
    tool: "ask_question",
    status: "completed",
    arguments: { questions },
    questions,
    result: { questions },
  };
}

/** The questions of the last call before the given step that asked any. */
function findAskedQuestions(steps: readonly SdkStep[], before: number): unknown[] {
  for (const step of steps.toReversed()) {
    const isEarlier = typeof step.step_index === "number" && step.step_index < before;
    if (!isEarlier || !Array.isArray(step.tool_calls)) continue;
    const call = step.tool_calls.filter(isRecord).find(({ name }) => name === "ask_question");
    const questions = isRecord(call?.args) ? readList(call.args.questions) : [];
    if (questions.length > 0) return questions;
  }
  return [];
}

function readList(value: unknown): unknown[] {
  if (typeof value !== "string") return Array.isArray(value) ? value : [];
  try {
    const list: unknown = JSON.parse(value);
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

/** Lines such as "A1: Blue" answer the first question. */
function readAnswers(content: unknown): Map<number, string[]> {
  const answers = new Map<number, string[]>();
  for (const line of typeof content === "string" ? content.split("\n") : []) {
    const [, number, answer] = /^A(\d+):\s+(.+)$/.exec(line.trim()) ?? [];
    if (!answer) continue;
    const index = Number(number) - 1;
    answers.set(index, [...(answers.get(index) ?? []), answer]);
  }
  return answers;
}

function describeQuestion(value: unknown, index: number, answers: string[]) {
  const question = isRecord(value) ? value : {};
  const options = Array.isArray(question.options) ? (question.options as unknown[]) : [];
  return {
    id: `q${index}`,
    question: textOf(question.question).trim(),
    multiSelect: Boolean(question.is_multi_select ?? question.multiSelect),
    options: options.map((option) => ({ label: labelOf(option) })),
    answers,
  };
}

function labelOf(option: unknown): string {
  if (!isRecord(option)) return textOf(option);
  return textOf(option.label) || textOf(option.text);
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
