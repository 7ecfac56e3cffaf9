import type { ActivityState } from "../../../content/turn-text.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { Badge } from "../../../kit/page-pieces.tsx";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { QuestionEntry, QuestionOption } from "./question-entries.ts";

interface QuestionStepDetailProps {
  entry: QuestionEntry;
  status: ActivityState;
}

/** What could be answered, and what was. */
export function QuestionStepDetail({ entry, status }: QuestionStepDetailProps) {
  const { t } = useTranslation();
  const { options, answers, skipped } = entry;
  const isOpen = answers.length === 0 && (status === "running" || skipped || status === "declined");
  return (
    <div className="question-detail">
      {options.length > 0 && (
        <ul>
          {options.map((option) => (
            <OptionRow key={option.rawLabel} option={option} isChoice={answers.length > 0} />
          ))}
        </ul>
      )}
      {answers
        .filter(({ isCustom }) => isCustom)
        .map(({ title }) => (
          <p key={title} className="question-own-answer">
            <Icon name="pencil" />
            <span className="visually-hidden">
              {t(options.length > 0 ? "question.customAnswer" : "request.answer")}
            </span>
            <ReadingText text={title} dir="auto" />
          </p>
        ))}
      {isOpen && (
        <p className="question-state">
          {t(status === "running" && !skipped ? "question.waiting" : "question.skipped")}
        </p>
      )}
    </div>
  );
}

function OptionRow({ option, isChoice }: { option: QuestionOption; isChoice: boolean }) {
  const { t } = useTranslation();
  const { title, description, recommended, selected } = option;
  return (
    <li data-selected={isChoice ? selected : undefined}>
      {selected ? <Icon name="check" /> : <span className="plan-dot" />}
      <span>
        <ReadingText text={title} dir="auto" />
        {recommended && <Badge>{t("request.recommended")}</Badge>}
        {selected && <span className="visually-hidden">{t("question.selected")}</span>}
        {description && <ReadingText as="small" text={description} dir="auto" />}
      </span>
    </li>
  );
}
