import { textStart } from "@zundra/protocol/values";
import { useId, useLayoutEffect, useRef, useState } from "react";
import type { FormEvent, MouseEvent, ReactNode } from "react";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { ReadingText } from "../../kit/reading/reading-text.tsx";
import { guardUnasked } from "../../kit/unasked.ts";
import { useTranslation } from "../../store/language.tsx";

/** What is asked for stands below the reason, and has to be seen first. */
const longestReason = 280;

interface RequestTrayProps {
  icon?: IconName;
  title: string;
  /** Why it is asked. */
  reason: string;
  children?: ReactNode;
  error: string;
  /** Stands before the buttons. */
  note?: ReactNode;
  buttons: ReactNode;
  onSubmit?: () => void;
}

/** The frame of everything that waits for the user above the composer. */
export function RequestTray(props: RequestTrayProps) {
  const { icon, title, reason, children, error, note, buttons, onSubmit } = props;
  const titleId = useId();
  const form = useRef<HTMLFormElement>(null);
  useLayoutEffect(() => {
    const card = form.current?.parentElement;
    return () => makeWay(card);
  }, []);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <article ref={guardUnasked} className="request-card" aria-labelledby={titleId}>
      <header>
        {icon && <Icon name={icon} />}
        <h2 id={titleId}>{title}</h2>
        {reason && <Reason text={reason} />}
      </header>
      <form ref={form} onSubmit={submit}>
        {children}
        <footer>
          <MoreBelow />
          {error && (
            <p className="request-error" role="alert">
              {error}
            </p>
          )}
          <div className="request-buttons">
            {note && <p>{note}</p>}
            {buttons}
          </div>
        </footer>
      </form>
    </article>
  );
}

/** What waits behind a card is read from its beginning, and takes no second click that was meant for this one. */
function makeWay(card: HTMLElement | null | undefined): void {
  card?.parentElement?.scrollTo({ top: 0, behavior: "instant" });
  const next = card?.nextElementSibling;
  if (next instanceof HTMLElement) guardUnasked(next);
}

function readOn({ currentTarget }: MouseEvent): void {
  const stack = currentTarget.closest(".composer-stack");
  stack?.scrollBy({ top: stack.clientHeight / 2 });
}

/** Shown as long as details go on below the buttons, which never leave the view. */
function MoreBelow() {
  const { t } = useTranslation();
  return (
    // The page's keys scroll the details themselves: this is gone at their end, and takes no focus.
    <button
      type="button"
      className="request-more"
      tabIndex={-1}
      aria-hidden="true"
      onMouseDown={(event) => event.preventDefault()}
      onClick={readOn}
    >
      <Icon name="chevronDown" />
      {t("turn.showMore")}
    </button>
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
