import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { MouseEvent, ReactNode } from "react";
import { Fragment } from "react";
import { lineRangeSuffix, mentionLabel, referenceChipKind } from "../../facts/paths/references.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { readingRunNodes } from "../../kit/reading/reading-text.tsx";
import { MentionIcon } from "./mention-icon.tsx";
import { findMentionTokens, type Mates, splitMentionAttachments } from "./mention-tokens.ts";
import "./mention-text.css";

export interface MentionTextOptions {
  attachments?: readonly ChatAttachment[];
  projects?: readonly ProjectRecord[];
  mates?: Mates;
  onOpenAttachment?: (attachment: ChatAttachment) => void;
  /** Without it, all that are there can be opened. */
  canOpenAttachment?: (attachment: ChatAttachment) => boolean;
  getAttachmentTooltip?: (attachment: ChatAttachment) => string | undefined;
}

interface ChipProps extends MentionTextOptions {
  attachment: ChatAttachment;
  token: string;
}

function MentionChip({ attachment, token, ...options }: ChipProps) {
  const { projects, onOpenAttachment, canOpenAttachment, getAttachmentTooltip } = options;
  const kind = referenceChipKind(attachment);
  const name = attachment.name || token.slice(1).replace(/^"|"$/g, "");
  const label = mentionLabel(name, kind);
  const suffix = lineRangeSuffix(attachment);
  const isOpenable = canOpenAttachment?.(attachment) ?? !attachment.unavailable;
  const open = isOpenable ? onOpenAttachment : undefined;
  const state = `${attachment.unavailable ? " is-unavailable" : ""}${open ? " is-clickable" : ""}`;
  const marks = {
    className: `bubble-mention-hl is-${kind} is-inline-ref${state}`,
    "data-tooltip": getAttachmentTooltip?.(attachment) || label + suffix,
  };
  const content = (
    <>
      <MentionIcon
        attachment={attachment}
        projects={projects}
        className="icon-xs bubble-mention-icon"
      />
      <span className="bubble-mention-label" dir="auto">
        {label}
      </span>
      {suffix && <span className="bubble-mention-range">{suffix}</span>}
    </>
  );
  if (!open) return <span {...marks}>{content}</span>;
  const onClick = (event: MouseEvent<HTMLButtonElement>) => {
    // A click of the keyboard has no count; there the focus stays.
    if (event.detail > 0) event.currentTarget.blur();
    open(attachment);
  };
  return (
    <button type="button" {...marks} onClick={onClick}>
      {content}
    </button>
  );
}

const MateChip = ({ token }: { token: string }) => (
  <span className="bubble-mention-hl is-assistant is-inline-ref">
    <Icon name="bot" className="icon-xs bubble-mention-icon" />
    <span className="bubble-mention-label" dir="auto">
      {token}
    </span>
  </span>
);

/** A message with what it mentions as chips. */
export function renderDraftWithMentions(text: string, options: MentionTextOptions = {}): ReactNode {
  const tokens = findMentionTokens(text, options.attachments, options.mates);
  const { inlineByToken } = splitMentionAttachments(text, options.attachments);
  const nodes: ReactNode[] = [];
  let from = 0;
  for (const { start, end, token, kind } of tokens) {
    const attachment = inlineByToken.get(token);
    nodes.push(<Fragment key={from}>{readingRunNodes(text.slice(from, start))}</Fragment>);
    if (kind === "assistant") nodes.push(<MateChip key={`@${start}`} token={token} />);
    else if (attachment) {
      nodes.push(
        <MentionChip key={`@${start}`} attachment={attachment} token={token} {...options} />,
      );
    }
    from = end;
  }
  nodes.push(<Fragment key={from}>{readingRunNodes(text.slice(from))}</Fragment>);
  return nodes;
}
