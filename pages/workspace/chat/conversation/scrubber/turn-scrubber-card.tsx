import { Icon } from "../../../kit/icons/icon.tsx";
import { IconButton } from "../../../kit/icon-button.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { DiffStats } from "../../../content/code/diff-view.tsx";
import type { TurnDigest } from "./turn-digest.ts";

interface TurnScrubberCardProps {
  digest: TurnDigest;
  total: number;
  /** Pixels below the upper end of the rail. */
  top: number;
  onJump: () => void;
  onToggleBookmark?: (() => void) | undefined;
}

/** What a turn was about. */
export function TurnScrubberCard(props: TurnScrubberCardProps) {
  const { digest, total, top, onJump, onToggleBookmark } = props;
  const { t } = useTranslation();
  const { prompt, snippet, bookmarked, footer, index } = digest;
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for forms
      role="group"
      className="turn-scrubber-card"
      aria-label={prompt}
      style={{ top }}
    >
      <header>
        <button type="button" className="turn-scrubber-prompt" dir="auto" onClick={onJump}>
          {prompt}
        </button>
        {total > 0 && <span>{`${index + 1}/${total}`}</span>}
        {onToggleBookmark && (
          <IconButton
            icon={bookmarked ? "pinFilled" : "pin"}
            label={t(bookmarked ? "turn.unbookmark" : "turn.bookmark")}
            aria-pressed={bookmarked}
            onClick={onToggleBookmark}
          />
        )}
      </header>
      {snippet && (
        <button type="button" className="turn-scrubber-snippet" dir="auto" onClick={onJump}>
          {snippet}
        </button>
      )}
      {footer && (
        <button
          type="button"
          className="turn-scrubber-footer"
          data-tooltip={footer.title}
          onClick={onJump}
        >
          <Icon name={footer.icon} />
          <span>{footer.label}</span>
          <DiffStats added={footer.added ?? 0} removed={footer.removed ?? 0} />
        </button>
      )}
    </div>
  );
}
