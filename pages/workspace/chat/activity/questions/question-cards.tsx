import type { Translate } from "@zundra/localization/strings";
import { useId, useState } from "react";
import type { ActivityState } from "../../../content/turn-text.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { ActivityRow } from "../row/activity-row.tsx";
import { QuestionStepDetail } from "./question-detail.tsx";
import type { QuestionEntry } from "./question-entries.ts";
import "./questions.css";

interface QuestionCardProps {
  id: string;
  entries: readonly QuestionEntry[];
}

function modeLabel({ options, multiSelect }: QuestionEntry, t: Translate): string {
  if (options.length === 0) return t("question.openResponse");
  return t(multiSelect ? "question.multipleChoice" : "question.singleChoice");
}

function badgeOf(entries: readonly QuestionEntry[], t: Translate): string | undefined {
  const [first] = entries;
  if (entries.length > 1) return t("question.questionsCount", { count: entries.length });
  return first && modeLabel(first, t);
}

/** Questions that nobody has answered, or not yet. */
export function QuestionActivityCard({
  id,
  entries,
  status,
}: QuestionCardProps & { status: ActivityState }) {
  const { t } = useTranslation();
  return (
    <ActivityRow
      id={id}
      icon="message"
      title={t(status === "running" ? "operation.running.question" : "operation.question")}
      subtitle={entries[0]?.question}
      meta={badgeOf(entries, t)}
      status={status}
      className="activity-question"
    >
      {entries.length > 0 &&
        entries.map((entry) => (
          <div key={entry.id} className="question-block">
            {entry.header && <p className="question-state">{entry.header}</p>}
            <ReadingText as="p" text={entry.question} dir="auto" />
            <QuestionStepDetail entry={entry} status={status} />
          </div>
        ))}
    </ActivityRow>
  );
}

/** Questions with their answers, in two lines each. */
export function QuestionAnswerList({ id, entries }: QuestionCardProps) {
  const answered = entries.filter(({ answers }) => answers.length > 0);
  if (answered.length === 0) return null;
  return (
    <div className="question-answers" data-detail={id}>
      {answered.map((entry) => (
        <AnsweredQuestion key={entry.id} entry={entry} />
      ))}
    </div>
  );
}

function AnsweredQuestion({ entry }: { entry: QuestionEntry }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const detail = useId();
  const { question, answers, options } = entry;
  const isCustom = answers.every((answer) => answer.isCustom);
  return (
    <>
      <div className="question-prompt">
        <Icon name="message" />
        <ReadingText text={question} dir="auto" />
      </div>
      <div className="question-answer">
        <Icon name={isCustom ? "pencil" : "check"} />
        <ReadingText text={answers.map(({ title }) => title).join(", ")} dir="auto" />
        {options.length > 1 && (
          <button
            type="button"
            className="steps-summary"
            aria-expanded={isOpen}
            aria-controls={isOpen ? detail : undefined}
            onClick={() => setOpen(!isOpen)}
          >
            {t("question.optionsCount", { count: options.length })}
            <Icon name="chevronDown" className="fold" />
          </button>
        )}
      </div>
      {isOpen && (
        <div id={detail}>
          <QuestionStepDetail entry={entry} status="done" />
        </div>
      )}
    </>
  );
}
