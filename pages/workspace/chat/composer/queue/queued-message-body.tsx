import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { memo, useLayoutEffect, useRef, useState } from "react";
import { referenceLabel } from "../../../facts/paths/references.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { dominantReadingScript } from "../../../kit/reading/reading-script.ts";
import { formatTurnTime } from "../../../kit/time/turn-time.ts";
import { useTranslation } from "../../../store/language.tsx";
import { MentionIcon } from "../../mentions/mention-icon.tsx";
import { renderDraftWithMentions } from "../../mentions/mention-text.tsx";
import { splitMentionAttachments } from "../../mentions/mention-tokens.ts";

/** Whether a text has more than fits into its line. */
function useOverflow(isOpen: boolean) {
  const element = useRef<HTMLElement>(null);
  const [isCut, setCut] = useState(false);
  useLayoutEffect(() => {
    const box = element.current;
    if (!box || isOpen) return undefined;
    const measure = () =>
      setCut(box.scrollHeight > box.clientHeight + 1 || box.scrollWidth > box.clientWidth + 1);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    return () => observer.disconnect();
  }, [isOpen]);
  return { element, isCut };
}

interface QueuedMessageBodyProps {
  text: string;
  attachments: readonly ChatAttachment[];
  projects: readonly ProjectRecord[];
  /** When it went out before: the user may not want it twice. */
  sentAt: string | undefined;
}

/** A waiting message: its text with what it mentions, and what goes with it. */
export const QueuedMessageBody = memo(function QueuedMessageBody(props: QueuedMessageBodyProps) {
  const { text, attachments, projects, sentAt } = props;
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const { element, isCut } = useOverflow(isOpen);
  const { standalone } = splitMentionAttachments(text, attachments);
  const tooltipOf = (attachment: ChatAttachment) =>
    attachment.unavailable ? t("drafts.attachmentMissing") : referenceLabel(attachment);

  return (
    <div className="queue-body" data-open={isOpen || undefined}>
      {text && (
        <span ref={element} className="queue-text" {...dominantReadingScript(text)}>
          {renderDraftWithMentions(text, {
            attachments,
            projects,
            getAttachmentTooltip: tooltipOf,
          })}
        </span>
      )}
      {!text && standalone.length === 0 && <span className="badge">{t("queue.badge")}</span>}
      {standalone.map((attachment) => (
        <span
          key={attachment.id}
          className="queue-file"
          data-unavailable={attachment.unavailable || undefined}
          data-tooltip={tooltipOf(attachment)}
        >
          <MentionIcon attachment={attachment} projects={projects} />
          <bdi>{referenceLabel(attachment)}</bdi>
        </span>
      ))}
      {sentAt && (
        <span className="badge">
          {t("turn.sentAt", { time: formatTurnTime(sentAt)?.short ?? "" })}
        </span>
      )}
      {(isCut || isOpen) && (
        <button
          type="button"
          className="icon-button queue-fold"
          aria-expanded={isOpen}
          aria-label={t(isOpen ? "turn.showLess" : "turn.showMore")}
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name="chevronDown" className="fold" />
        </button>
      )}
    </div>
  );
});
