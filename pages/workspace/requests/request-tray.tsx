import { useId } from "react";
import type { FormEvent, ReactNode } from "react";
import { ReadingText } from "../kit/reading/reading-text.tsx";
import { useUnaskedGuard } from "./unasked.ts";
import { useFocusAfter } from "./use-focus-after.ts";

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
  const guard = useUnaskedGuard();
  const focus = useFocusAfter();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <article ref={guard} {...focus} className="request-card" aria-labelledby={titleId}>
      <header>
        <h2 id={titleId}>{title}</h2>
        {reason && <ReadingText as="p" text={reason} dir="auto" />}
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
