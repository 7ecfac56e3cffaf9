import { textStart } from "@zundra/protocol/values";
import { useId, useState } from "react";
import type { FormEvent, ReactNode } from "react";
import { ReadingText } from "../kit/reading/reading-text.tsx";
import { guardUnasked } from "../kit/unasked.ts";
import { useTranslation } from "../store/language.tsx";

/** What is asked for stands below the reason, and has to be seen first. */
const longestReason = 280;

interface RequestTrayProps {
  title: string;
  /** Why it is asked. */
  reason: string;
  children: ReactNode;
  error: string;
  /** Stands before the buttons. */
  note?: ReactNode;
  buttons: ReactNode;
  onSubmit?: () => void;
}

/** The frame of everything that waits for the user above the composer. */
export function RequestTray(props: RequestTrayProps) {
  const { title, reason, children, error, note, buttons, onSubmit } = props;
  const titleId = useId();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <article ref={guardUnasked} className="request-card" aria-labelledby={titleId}>
      <header>
        <h2 id={titleId}>{title}</h2>
        {reason && <Reason text={reason} />}
      </header>
      <form onSubmit={submit}>
        {children}
        {error && (
          <p className="request-error" role="alert">
            {error}
          </p>
        )}
        <footer>
          {note && <p>{note}</p>}
          {buttons}
        </footer>
      </form>
    </article>
  );
}

function Reason({ text }: { text: string }) {
  const { t } = useTranslation();
  const [isWhole, setWhole] = useState(false);
  const isLong = text.length > longestReason * 1.25;
  const shown = isLong && !isWhole ? `${textStart(text, longestReason).trimEnd()}…` : text;
  return (
    <div className="request-reason">
      <ReadingText as="p" text={shown} dir="auto" />
      {isLong && (
        <button type="button" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
          {t(isWhole ? "turn.showLess" : "turn.showMore")}
        </button>
      )}
    </div>
  );
}
