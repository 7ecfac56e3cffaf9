import { textStart } from "@zundra/protocol/values";
import {
  createContext,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { ComponentProps, FormEvent, MouseEvent, ReactNode, RefObject } from "react";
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

/** The end of the details has been in view. */
const HasSeenAll = createContext(false);

/** Allows what is asked for, once all of it could be read. */
export function AllowButton({ disabled, ...button }: ComponentProps<"button">) {
  const hasSeenAll = useContext(HasSeenAll);
  // oxlint-disable-next-line react/button-has-type -- whoever uses it says so
  return <button {...button} disabled={disabled || !hasSeenAll} />;
}

/** The frame of everything that waits for the user above the composer. */
export function RequestTray(props: RequestTrayProps) {
  const { icon, title, reason, children, error, note, buttons, onSubmit } = props;
  const titleId = useId();
  const form = useRef<HTMLFormElement>(null);
  const end = useRef<HTMLSpanElement>(null);
  const hasSeenAll = useSeen(end);
  /** Keys lead through the details, and then on to the button that waited for their end. */
  const isLedByKeys = useRef(false);
  useLayoutEffect(() => {
    if (!hasSeenAll || !isLedByKeys.current) return;
    const allow = form.current?.querySelector<HTMLElement>("[type=submit]") ?? null;
    // The key that still leads on, or is held, was not meant as an answer.
    guardUnasked(allow);
    allow?.focus();
  }, [hasSeenAll]);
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
          <MoreBelow onKey={() => (isLedByKeys.current = true)} />
          {error && (
            <p className="request-error" role="alert">
              {error}
            </p>
          )}
          <div className="request-buttons">
            {note && <p>{note}</p>}
            <HasSeenAll value={hasSeenAll}>{buttons}</HasSeenAll>
          </div>
        </footer>
      </form>
      <span ref={end} className="request-end" />
    </article>
  );
}

/** What waits behind a card is read from its beginning, and takes no second click that was meant for this one. */
function makeWay(card: HTMLElement | null | undefined): void {
  card?.parentElement?.scrollTo({ top: 0, behavior: "instant" });
  const next = card?.nextElementSibling;
  if (next instanceof HTMLElement) guardUnasked(next);
}

/** Whether the element has ever been in view. */
function useSeen(element: RefObject<HTMLElement | null>): boolean {
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    if (isSeen || !element.current) return undefined;
    const observer = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) setSeen(true);
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element, isSeen]);
  return isSeen;
}

/** In pixels. */
const lineHeight = 20;

/** However low the window is, no line is passed over. */
function readOn({ currentTarget }: MouseEvent): void {
  const stack = currentTarget.closest(".composer-stack");
  if (!stack) return;
  const seen = currentTarget.getBoundingClientRect().top - stack.getBoundingClientRect().top;
  stack.scrollBy({ top: Math.max(lineHeight, seen - lineHeight) });
}

/** Shown as long as details go on below the buttons, which never leave the view. */
function MoreBelow({ onKey }: { onKey: () => void }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      className="request-more"
      onMouseDown={(event) => event.preventDefault()}
      onClick={(event) => {
        if (event.detail === 0) onKey();
        readOn(event);
      }}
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
