import { type KeyboardEvent, useEffect, useRef } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useUnsent } from "../../store/use-unsent.ts";

interface SideQuestionBoxProps {
  /** Of the tab or the exchange. */
  id: string;
  placeholder: string;
  takesFocus?: boolean;
  /** There while an answer is on its way. */
  stop?: (() => void) | undefined;
  send: (text: string) => void;
}

/** Where a side question is written. */
export function SideQuestionBox(props: SideQuestionBoxProps) {
  const { id, placeholder, takesFocus, stop, send } = props;
  const { t } = useTranslation();
  const [text, setText] = useUnsent(`side ${id}`, () => "");
  const field = useRef<HTMLTextAreaElement>(null);
  const isEmpty = text.trim() === "";
  useEffect(() => {
    if (takesFocus) field.current?.focus({ preventScroll: true });
  }, [takesFocus]);

  const submit = () => {
    if (stop) return stop();
    if (isEmpty) return undefined;
    setText("");
    return send(text.trim());
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (!stop) submit();
  };
  const label = t(stop ? "sideQuestion.stop" : "sideQuestion.send");
  const state = stop ? " is-stop" : isEmpty ? " is-empty" : "";
  return (
    <div className="side-question-box">
      <textarea
        ref={field}
        data-autofocus
        rows={1}
        dir={text ? "auto" : undefined}
        aria-label={placeholder}
        placeholder={placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <button
        type="button"
        className={`send-button${state}`}
        aria-label={label}
        data-tooltip={label}
        disabled={!stop && isEmpty}
        onClick={submit}
      >
        <Icon name={stop ? "stop" : "arrowUp"} />
      </button>
    </div>
  );
}
