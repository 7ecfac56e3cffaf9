import type { Translate } from "@zundra/localization/strings";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import {
  referenceKind,
  referenceLabel,
  referencePathTooltip,
  referenceSourceId,
} from "../../../facts/paths/references.ts";
import type { WorkspaceController } from "../../../store/workspace-controller.ts";

/** Whether there is something to show of what came with a message. */
export function canOpenAttachment(attachment: ChatAttachment): boolean {
  const kind = referenceKind(attachment);
  if (attachment.unavailable) return false;
  if (kind === "conversation") return Boolean(referenceSourceId(attachment));
  const hasFile = attachment.kind !== "folder" && kind !== "project" && kind !== "device";
  return hasFile && Boolean(attachment.path);
}

export function openMessageAttachment(
  store: WorkspaceController,
  chatId: string,
  attachment: ChatAttachment,
): void {
  if (!canOpenAttachment(attachment)) return;
  const kind = referenceKind(attachment);
  const sourceId = referenceSourceId(attachment);
  if (kind === "conversation" && sourceId) {
    void store.chats.selectChat(sourceId);
    return;
  }
  const { startLine, endLine } = attachment.reference ?? {};
  void store.canvas.openCanvasFile(chatId, attachment.path, {
    title: attachment.name,
    subtitle: attachment.path,
    ...(kind === "skill" && { history: "read" }),
    ...(startLine && { lineRange: { start: startLine, ...(endLine && { end: endLine }) } }),
  });
}

export function attachmentTooltip(attachment: ChatAttachment, t: Translate): string {
  if (attachment.unavailable) return t("drafts.attachmentMissing");
  const label = referenceLabel(attachment);
  return referencePathTooltip(attachment.path, label) ?? label;
}
