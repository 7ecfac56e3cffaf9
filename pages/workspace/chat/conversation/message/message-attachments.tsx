import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { pathBaseName } from "@zundra/protocol/paths";
import { useState } from "react";
import { ImageLightbox } from "../../../content/images/image-lightbox.tsx";
import { isShownByName, referenceKind, referenceLabel } from "../../../facts/paths/references.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { AttachmentChip } from "../../composer/attachments/attachment-chip.tsx";
import { MentionIcon } from "../../mentions/mention-icon.tsx";
import { useFollowBottom } from "../follow-bottom.ts";
import { attachmentTooltip, canOpenAttachment, openMessageAttachment } from "./open-attachment.ts";

interface MessageAttachmentsProps {
  attachments: readonly ChatAttachment[];
  chatId: string;
}

/** What came with a message and isn't named in its text. */
export function MessageAttachments({ attachments, chatId }: MessageAttachmentsProps) {
  if (attachments.length === 0) return null;
  return (
    <div className="message-attachments">
      {attachments.map((attachment, index) => (
        <Attachment
          key={attachment.id || `${attachment.path}:${index}`}
          attachment={attachment}
          chatId={chatId}
        />
      ))}
    </div>
  );
}

interface AttachmentProps {
  attachment: ChatAttachment;
  chatId: string;
}

function Attachment({ attachment, chatId }: AttachmentProps) {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const followBottom = useFollowBottom();
  const [isShown, setShown] = useState(false);
  const kind = referenceKind(attachment);
  const isImage = attachment.kind === "image" && !attachment.unavailable;
  const isOpenable = isImage || canOpenAttachment(attachment);
  const state = attachment.unavailable ? " is-unavailable" : "";
  const open = () => {
    if (isImage) setShown(true);
    else openMessageAttachment(store, chatId, attachment);
  };
  const tooltip = attachmentTooltip(attachment, t);
  return (
    <>
      {isShownByName(attachment) ? (
        <button
          type="button"
          className={`message-reference is-${kind}${state}`}
          data-tooltip={tooltip}
          disabled={!isOpenable}
          onClick={open}
        >
          <MentionIcon attachment={attachment} projects={snapshot.projects} />
          <span dir="auto">{referenceLabel(attachment)}</span>
        </button>
      ) : (
        <AttachmentChip
          attachment={attachment}
          chatId={chatId}
          surface="message"
          tooltip={tooltip}
          onPreview={isOpenable ? open : undefined}
          onImageLoad={followBottom}
        />
      )}
      {isShown && (
        <ImageLightbox
          kind="image"
          title={attachment.name || pathBaseName(attachment.path) || t("turn.imageAlt")}
          chatId={chatId}
          source={attachment.path}
          filePath={attachment.path}
          onClose={() => setShown(false)}
        />
      )}
    </>
  );
}
