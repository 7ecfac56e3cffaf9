import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { memo } from "react";
import type { MouseEvent } from "react";
import { ChatImage } from "../../../content/images/chat-image.tsx";
import { attachmentCategory, sizeText } from "../../../facts/artifacts/attachment-kinds.ts";
import { mentionLabel, referenceKind } from "../../../facts/paths/references.ts";
import { IconButton } from "../../../kit/icon-button.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useAttachmentFacts } from "./attachment-facts.ts";
import { AttachmentQuickLook } from "./attachment-quick-look.tsx";
import { attachmentSummary } from "./attachment-summary.ts";
import "./attachments.css";

export interface AttachmentChipProps {
  attachment: ChatAttachment;
  chatId: string;
  /** Where it stands: in what is being written, or below what was sent. */
  surface: "composer" | "message";
  disabled?: boolean;
  /** In place of the name. */
  tooltip?: string | undefined;
  onPreview?: (() => void) | undefined;
  onRemove?: (() => void) | undefined;
  onImageLoad?: ((image: HTMLImageElement) => void) | undefined;
}

/** One file, folder or picture that goes with a message. */
export const AttachmentChip = memo(function AttachmentChip(props: AttachmentChipProps) {
  const { attachment, chatId, surface, disabled, tooltip, onPreview, onRemove, onImageLoad } =
    props;
  const { t, locale } = useTranslation();
  const facts = useAttachmentFacts(chatId, attachment);
  const { path, unavailable = false } = attachment;
  const category = attachmentCategory(attachment);
  const name = mentionLabel(attachment.name, referenceKind(attachment));
  const isMissing = t("drafts.attachmentMissing");
  const told = [tooltip || name, sizeText(attachment.size)].filter(Boolean).join(" · ");
  const isImage = category === "image" && !unavailable && path !== "";

  const open = ({ detail, currentTarget }: MouseEvent<HTMLButtonElement>) => {
    // A click of the keyboard has no count; there the focus stays.
    if (detail > 0) currentTarget.blur();
    onPreview?.();
  };
  return (
    <div
      className={isImage ? "attachment-chip is-image" : "attachment-chip"}
      data-category={category}
      data-surface={surface}
      data-unavailable={unavailable || undefined}
    >
      <button
        type="button"
        className="attachment-card"
        aria-label={t("composer.previewAttachment", { name })}
        data-tooltip={unavailable ? isMissing : told}
        disabled={!onPreview || disabled || unavailable}
        onClick={open}
      >
        {isImage ? (
          <ChatImage
            chatId={chatId}
            source={path}
            alt={name || t("turn.imageAlt")}
            onLoad={onImageLoad}
          />
        ) : (
          <>
            <AttachmentQuickLook {...{ chatId, attachment, facts }} />
            <span className="attachment-words">
              <span>
                <bdi>{name}</bdi>
              </span>
              <small>
                {unavailable
                  ? isMissing
                  : category === "folder"
                    ? t("composer.attachFolder")
                    : attachmentSummary(attachment, facts, locale)}
              </small>
            </span>
          </>
        )}
      </button>
      {onRemove && (
        <IconButton
          icon="x"
          label={t("composer.removeAttachment", { name })}
          className="attachment-remove"
          onClick={onRemove}
        />
      )}
    </div>
  );
});
