import type { Footnote } from "./footnotes.ts";
import { scrollToFootnote } from "./prose.ts";

interface FootnoteBadgeProps {
  item: Footnote;
  /** The how manieth reference to the footnote this is. */
  occurrence: number;
  scopeId: string;
  isAfterCjkClose: boolean;
}

export function FootnoteBadge({ item, occurrence, scopeId, isAfterCjkClose }: FootnoteBadgeProps) {
  const { number, plainText } = item;
  const classes = "markdown-url-link is-citation-badge is-footnote-badge";
  return (
    <button
      type="button"
      id={`fnref-${scopeId}-${number}-${occurrence}`}
      className={isAfterCjkClose ? `${classes} is-after-cjk-close` : classes}
      data-footnote={number}
      data-tooltip={plainText || undefined}
      aria-label={`${plainText} [${number}]`.trim()}
      onClick={() => scrollToFootnote(`fn-${scopeId}-${number}`)}
    >
      <span className="markdown-citation-num">{number}</span>
    </button>
  );
}
