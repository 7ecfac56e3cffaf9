import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { projectKindIcon } from "../../facts/icons/project-kind-icon.ts";
import { referenceKind, referenceSourceId } from "../../facts/paths/references.ts";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import type { IconName } from "../../kit/icons/icon.tsx";

interface MentionIconProps {
  attachment: ChatAttachment;
  projects?: readonly ProjectRecord[] | undefined;
  className?: string;
}

const kindIcons: Readonly<Record<string, IconName>> = {
  conversation: "message",
  device: "laptop",
  skill: "puzzle",
  rule: "shieldCheck",
  folder: "folder",
};

/** What a mention or an attachment stands for. */
export function MentionIcon({ attachment, projects, className = "icon-sm" }: MentionIconProps) {
  const kind = referenceKind(attachment);
  if (attachment.unavailable) return <Icon name="alert" className={className} />;
  if (kind === "project") {
    const id = referenceSourceId(attachment);
    const project = projects?.find((known) => known.id === id);
    return <Icon name={projectKindIcon(project)} className={className} />;
  }
  const icon = kindIcons[kind ?? attachment.kind];
  if (icon) return <Icon name={icon} className={className} />;
  const isImage = attachment.kind === "image";
  const name = attachment.name || (isImage ? "image.png" : "");
  return <FileIcon filePath={name} kind={isImage ? "image" : undefined} className={className} />;
}
