import { isRecord, textOf } from "@zundra/protocol/values";
import { firstText, parseToolCall } from "../../../facts/tools/tool-call.ts";
import type { ToolActivityItem } from "../activity-records.ts";
import { outputText } from "../result-text.ts";
import { parseOptionLabel } from "./option-label.ts";

export interface QuestionOption {
  id?: string;
  /** As the agent gave it. */
  rawLabel: string;
  title: string;
  description?: string;
  recommended: boolean;
  selected: boolean;
}

export interface QuestionAnswer {
  title: string;
  description?: string;
  /** In the user's own words. */
  isCustom: boolean;
}

/** A question of an agent, and what became of it. */
export interface QuestionEntry {
  id: string;
  /** A few words above the question. */
  header?: string;
  question: string;
  multiSelect: boolean;
  options: readonly QuestionOption[];
  answers: readonly QuestionAnswer[];
  skipped?: true;
}

type Fields = Record<string, unknown>;
type QuestionItem = ToolActivityItem & { questions?: unknown };

/** The questions of a call, in whichever of many forms its agent has recorded them. */
export function questionResultOf(item: QuestionItem): QuestionEntry[] {
  const { args } = parseToolCall(item);
  const result = isRecord(item.result) ? item.result : {};
  const asked = [item.questions, result.questions, args.questions].find(Array.isArray) ?? [];
  const keyed = isRecord(args.answers) ? args.answers : undefined;
  const numbered = keyed ? new Map<number, string>() : numberedAnswers(outputText(withText(item)));
  return asked.flatMap((entry: unknown, index: number) => {
    const given = isRecord(entry) ? entry : {};
    const question = firstText([given.question]);
    if (!question) return [];
    const id = idOf(given) || `q${index}`;
    const multiSelect = Boolean(given.multiSelect ?? given.is_multi_select ?? given.isMultiSelect);
    const options = (Array.isArray(given.options) ? given.options : []).flatMap(optionOf);
    const values = answerValues(given, {
      id,
      question,
      multiSelect,
      options,
      keyed,
      index,
      numbered,
    });
    const isSkipped =
      Boolean(given.skipped) || item.status === "declined" || values.some(isSkipping);
    const answers = values
      .filter((value) => !isSkipping(value))
      .map((value) => pick(value, options));
    const header = shownHeader(given.header, question);
    return [
      {
        id,
        ...(header && { header }),
        question,
        multiSelect,
        options,
        answers,
        ...(isSkipped && { skipped: true as const }),
      },
    ];
  });
}

const idOf = ({ id }: Fields) => (typeof id === "number" ? String(id) : textOf(id));

const withText = ({ result, contentItems }: QuestionItem): ToolActivityItem => ({
  result: result ?? (Array.isArray(contentItems) ? { content: contentItems } : undefined),
});

/** Nothing where it would only repeat the question or count it. */
export function shownHeader(header: unknown, question: string): string {
  const text = firstText([header]);
  return text === question || /^question\s+\d+$/i.test(text) ? "" : text;
}

function optionOf(given: unknown): QuestionOption[] {
  const record = isRecord(given) ? given : { label: given };
  const label = record.label ?? record.text;
  const rawLabel = typeof label === "string" || typeof label === "number" ? `${label}`.trim() : "";
  if (!rawLabel) return [];
  const { title, description, recommended } = parseOptionLabel({ ...record, label: rawLabel });
  const id = idOf(record);
  return [
    {
      ...(id && { id }),
      rawLabel,
      title: title || rawLabel,
      ...(description && { description }),
      recommended,
      selected: false,
    },
  ];
}

/** Some agents write "A1: …" below what they asked. */
function numberedAnswers(text: string): Map<number, string> {
  const found = [...text.matchAll(/^A(\d+):[^\S\n]*(\S.*)$/gm)];
  return new Map(found.map(([, number, answer = ""]) => [Number(number) - 1, answer.trim()]));
}

interface Asked extends Pick<QuestionEntry, "id" | "question" | "multiSelect" | "options"> {
  index: number;
  /** By the question's id or text. */
  keyed: Fields | undefined;
  numbered: ReadonlyMap<number, string>;
}

function answerValues(given: Fields, asked: Asked): string[] {
  const { id, question, multiSelect, options, index, keyed, numbered } = asked;
  const listed = textsOf(given.answers);
  if (listed.length > 0) return listed;
  const single =
    firstText([given.answer]) || firstText([given.writeInResponse, given.write_in_response]);
  if (single) return [single];
  const chosen = given.selectedOptionIds ?? given.selected_option_ids;
  if (Array.isArray(chosen)) return textsOf(chosen);
  if (keyed) return keyedAnswers(keyed[id] ?? keyed[question]);
  const text = numbered.get(index);
  if (!text) return [];
  return multiSelect
    ? splitAnswerValues(
        text,
        options.map(({ rawLabel }) => rawLabel),
      )
    : [text];
}

const textsOf = (list: unknown): string[] =>
  Array.isArray(list)
    ? list.map((value) => (value == null ? "" : String(value as unknown).trim())).filter(Boolean)
    : [];

function keyedAnswers(value: unknown): string[] {
  if (typeof value === "string") return textsOf(value.split("\n"));
  return textsOf(isRecord(value) ? value.answers : value);
}

const isSkipping = (value: string) => /^user skipped$/i.test(value);

/** An answer as the card tells it; the option that it names becomes a chosen one. */
function pick(value: string, options: QuestionOption[]): QuestionAnswer {
  const parsed = parseOptionLabel(value);
  const option = options.find(
    ({ id, rawLabel, title }) => id === value || rawLabel === value || title === parsed.title,
  );
  const { title, description } = option ?? parsed;
  if (option) option.selected = true;
  return { title: title || value, ...(description && { description }), isCustom: !option };
}

/** The answers in one text; a label may hold commas itself. */
export function splitAnswerValues(text: string, labels: readonly string[]): string[] {
  const found: string[] = [];
  const longestFirst = labels.toSorted((one, other) => other.length - one.length);
  let rest = text.trim();
  while (rest) {
    const label = longestFirst.find(
      (name) => rest === name || rest.startsWith(`${name}, `) || rest.startsWith(`${name}，`),
    );
    if (!label) return [...found, ...textsOf(rest.split(","))];
    found.push(label);
    rest = rest
      .slice(label.length)
      .replace(/^[,，]\s*/, "")
      .trim();
  }
  return found;
}
