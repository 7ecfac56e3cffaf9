import { useEffect, useRef, useState } from "react";
import type { ReactNode } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";

const blankLines = /((?:^|\n)(?:[^\S\n]*\n){3,})/;

/**
 * A text in which empty lines can't push the rest out of sight: three and more are one mark, which
 * tells how many.
 */
export function WholeText({ text }: { text: string }): ReactNode {
  const { t } = useTranslation();
  return text.split(blankLines).map((part, index) => {
    if (index % 2 === 0) return part;
    const count = part.split("\n").length - (part.startsWith("\n") ? 2 : 1);
    const label = t("activity.outputLines", { count });
    return (
      // oxlint-disable-next-line react/no-array-index-key -- parts have no other name
      <span key={index} className="request-blank" data-tooltip={label}>
        ↵ × {count}
      </span>
    );
  });
}

/** Details of a request. While there are more of them than their place shows, a line says so. */
export function WholeDetails({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const place = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const [hasMore, setMore] = useState(false);
  useEffect(() => {
    if (!end.current) return undefined;
    const observer = new IntersectionObserver(
      (entries) => setMore(entries.at(-1)?.isIntersecting === false),
      { root: place.current },
    );
    observer.observe(end.current);
    return () => observer.disconnect();
  }, []);
  const goOn = () => place.current?.scrollBy({ top: place.current.clientHeight * 0.8 });
  return (
    <div ref={place} className="request-summary">
      {children}
      <div ref={end} />
      {hasMore && (
        // The page's keys scroll the details themselves: this is gone at their end, and takes no focus.
        <button
          type="button"
          className="request-more"
          tabIndex={-1}
          aria-hidden="true"
          onMouseDown={(event) => event.preventDefault()}
          onClick={goOn}
        >
          <Icon name="chevronDown" />
          {t("turn.showMore")}
        </button>
      )}
    </div>
  );
}
