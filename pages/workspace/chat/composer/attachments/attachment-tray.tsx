import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { useState } from "react";
import { ImageLightbox } from "../../../content/images/image-lightbox.tsx";
import {
  isShownByName,
  lineRangeSuffix,
  mentionLabel,
  referenceChipKind,
  referenceKind,
  referencePathTooltip,
} from "../../../facts/paths/references.ts";
import { IconButton } from "../../../kit/icon-button.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { MentionIcon } from "../../mentions/mention-icon.tsx";
import { removeMentionToken, splitMentionAttachments } from "../../mentions/mention-tokens.ts";
import { useDerived } from "../use-composer-state.ts";
import { AttachmentChip } from "./attachment-chip.tsx";

/** The others stand in the text, where they are marked. */
function shownAttachments({ draft, attachments }: WorkspaceSnapshot): readonly ChatAttachment[] {
  if (attachments.length === 0) return attachments;
  const standalone = new Set(splitMentionAttachments(draft, attachments).standalone);
  return attachments.filter((entry) => entry.unavailable || standalone.has(entry));
}

const isPending = ({ id }: ChatAttachment) => id.startsWith("context-pending:");

interface ChipProps {
  attachment: ChatAttachment;
  onOpen: () => void;
  onRemove: () => void;
}

/** What is no file: a chat, a project, a device, a skill or a rule. */
function ReferenceChip({ attachment, onOpen, onRemove }: ChipProps) {
  const { t } = useTranslation();
  const projects = useWorkspaceValue((snapshot) => snapshot.projects);
  const { path, unavailable = false } = attachment;
  const kind = referenceKind(attachment);
  const name = mentionLabel(attachment.name, kind);
  const isFile = kind === "skill" || kind === "rule";
  const words = (
    <>
      <MentionIcon attachment={attachment} projects={projects} />
      <bdi>{name}</bdi>
      {isFile && lineRangeSuffix(attachment)}
    </>
  );
  const tooltip = unavailable
    ? t("drafts.attachmentMissing")
    : referencePathTooltip(isFile ? path : undefined, name);
  return (
    <div className="reference-chip" data-unavailable={unavailable || undefined}>
      {isFile && !unavailable ? (
        <button
          type="button"
          className="reference-name"
          aria-label={t("composer.previewAttachment", { name })}
          data-tooltip={tooltip}
          disabled={isPending(attachment)}
          onClick={onOpen}
        >
          {words}
        </button>
      ) : (
        <span className="reference-name" data-tooltip={tooltip}>
          {words}
        </span>
      )}
      <IconButton icon="x" label={t("composer.removeAttachment", { name })} onClick={onRemove} />
    </div>
  );
}

/** What goes with the message, and isn't named in its text. */
export function AttachmentTray() {
  const { store } = useWorkspace();
  const attachments = useDerived(shownAttachments);
  const chatId = useWorkspaceValue(
    ({ chat, selected, stagedChatId }) => chat?.id ?? selected ?? stagedChatId ?? "",
  );
  const [viewed, setViewed] = useState<{ chatId: string; image: ChatAttachment }>();
  if (attachments.length === 0) return null;

  const remove = ({ id, reference }: ChatAttachment) => {
    const { draft } = store.getSnapshot();
    const rest = reference ? removeMentionToken(draft, reference.token) : draft;
    if (rest !== draft) store.composer.setDraft(rest);
    store.composer.removeAttachment(id);
  };
  const open = (attachment: ChatAttachment) => {
    const { name: title, path, kind, reference } = attachment;
    const { startLine, endLine = startLine } = reference ?? {};
    if (kind === "image") return setViewed({ chatId, image: attachment });
    const lines = startLine && endLine ? { lineRange: { start: startLine, end: endLine } } : {};
    const isSkill = referenceChipKind(attachment) === "skill";
    return void store.canvas.openCanvasFile(chatId, path, {
      title,
      viewMode: "preview",
      ...(isSkill && { history: "read" }),
      ...lines,
    });
  };

  return (
    <div className="attachment-tray">
      {attachments.map((attachment) => {
        const { id, path, name, reference } = attachment;
        const key = reference ? `ref:${reference.token}` : id;
        const acts = { onOpen: () => open(attachment), onRemove: () => remove(attachment) };
        return isShownByName(attachment) ? (
          <ReferenceChip key={key} attachment={attachment} {...acts} />
        ) : (
          <AttachmentChip
            key={key}
            attachment={attachment}
            chatId={chatId}
            surface="composer"
            disabled={isPending(attachment)}
            tooltip={referencePathTooltip(path, name)}
            onPreview={acts.onOpen}
            onRemove={acts.onRemove}
          />
        );
      })}
      {viewed?.chatId === chatId && (
        <ImageLightbox
          kind="image"
          title={viewed.image.name}
          chatId={chatId}
          source={viewed.image.path}
          filePath={viewed.image.path}
          onClose={() => setViewed(undefined)}
        />
      )}
    </div>
  );
}
