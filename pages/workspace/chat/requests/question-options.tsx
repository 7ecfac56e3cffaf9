import type { RequestQuestion } from "@zundra/protocol/questions";
import { useId } from "react";
import type { Ref } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { fieldReading } from "../../kit/reading/reading-script.ts";
import { useTranslation } from "../../store/language.tsx";
import { parseOptionLabel } from "../activity/questions/option-label.ts";
import { OptionRow } from "./option-row.tsx";
import type { Selection } from "./question-dialog.tsx";

interface QuestionOptionsProps {
  ref: Ref<HTMLDivElement>;
  question: RequestQuestion;
  titleId: string;
  text: string;
  selection: Selection;
  disabled: boolean;
  onChoose: (value: string) => void;
  onType: (text: string) => void;
}

/** What can be answered: one of the options, or something in the user's own words. */
export function QuestionOptions({
  ref,
  question,
  titleId,
  text,
  selection,
  ...props
}: QuestionOptionsProps) {
  const { disabled, onChoose, onType } = props;
  const { t } = useTranslation();
  const name = useId();
  const { options, multiSelect, isSecret } = question;
  const isTyped = text.trim() !== "";
  const chosen = [selection].flat();
  const ownLabel = t(options.length > 0 ? "request.otherAnswer" : "request.answer");
  return (
    <div
      ref={ref}
      className="question-options"
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- its name stands before it
      role={multiSelect || options.length === 0 ? "group" : "radiogroup"}
      aria-labelledby={titleId}
    >
      {options.map((option) => (
        <OptionRow
          key={option.value}
          type={multiSelect ? "checkbox" : "radio"}
          name={name}
          {...parseOptionLabel(option)}
          checked={!isTyped && chosen.includes(option.value)}
          disabled={disabled}
          onChange={() => onChoose(option.value)}
        />
      ))}
      <div className="option">
        <Icon name="pencil" />
        <input
          type={isSecret ? "password" : "text"}
          aria-label={ownLabel}
          placeholder={ownLabel}
          autoComplete="off"
          spellCheck={false}
          value={text}
          disabled={disabled}
          onChange={(event) => onType(event.target.value)}
          {...(!isSecret && fieldReading(text))}
        />
      </div>
    </div>
  );
}
