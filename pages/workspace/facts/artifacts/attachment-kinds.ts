import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { fileIconKind } from "../icons/file-icon-kind.ts";
import { referenceKind } from "../paths/references.ts";

export type AttachmentCategory =
  | "image"
  | "folder"
  | "archive"
  | "code"
  | "video"
  | "audio"
  | "sheet"
  | "slides"
  | "pdf"
  | "doc"
  | "text";

/** In lower case, without its dot. */
export const extensionOf = (name: string): string =>
  name.includes(".") ? (name.split(".").at(-1) ?? "").trim().toLowerCase() : "";

const archives = new Set("zip tar gz tgz bz2 xz 7z rar dmg pkg".split(" "));
const texts = new Set("txt log rtf rst".split(" "));

export function attachmentCategory(attachment: ChatAttachment): AttachmentCategory {
  const { kind, name, path } = attachment;
  if (kind === "image") return "image";
  if (kind === "folder" || referenceKind(attachment) === "folder") return "folder";
  const file = name || path;
  const extension = extensionOf(file);
  if (archives.has(extension)) return "archive";
  const icon = fileIconKind(file, kind);
  switch (icon) {
    case "video":
    case "audio":
    case "sheet":
    case "slides":
    case "pdf":
    case "doc":
      return icon;
    case "md":
      return "text";
    default:
      return texts.has(extension) ? "text" : "code";
  }
}

const kibibyte = 1024;
const mebibyte = kibibyte * kibibyte;

/** "" for nothing. */
export function sizeText(size: number): string {
  if (!size) return "";
  if (size < kibibyte) return `${size} B`;
  if (size < mebibyte) return `${Math.max(1, Math.round(size / kibibyte))} KB`;
  return `${(size / mebibyte).toFixed(1).replace(/\.0$/, "")} MB`;
}
