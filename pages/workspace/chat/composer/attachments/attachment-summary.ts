import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import {
  type AttachmentCategory,
  attachmentCategory,
  extensionOf,
  sizeText,
} from "../../../facts/artifacts/attachment-kinds.ts";
import type { AttachmentFacts } from "./attachment-facts.ts";

const labels: Partial<Record<AttachmentCategory, string>> = {
  sheet: "CSV",
  slides: "PPTX",
  code: "Code",
  text: "TXT",
  pdf: "PDF",
  doc: "DOC",
  video: "MP4",
  audio: "MP3",
  archive: "ZIP",
};

/** What is counted has a word in these languages; in others kind and size say enough. */
const units: Readonly<Record<string, Record<NonNullable<AttachmentFacts["unit"]>, string>>> = {
  en: { rows: "rows", sheets: "sheets", slides: "slides", lines: "lines" },
  zh: { rows: "行", sheets: "张表", slides: "页", lines: "行" },
};

const longestExtension = 5;

/** A file in one line: its kind, and how much there is of it. */
export function attachmentSummary(
  attachment: ChatAttachment,
  facts: AttachmentFacts | undefined,
  locale: string,
): string {
  const { name, size } = attachment;
  const extension = extensionOf(name);
  const isShort = extension !== "" && extension.length <= longestExtension;
  const label = isShort ? extension.toUpperCase() : labels[attachmentCategory(attachment)];
  const word = facts?.unit && units[locale.slice(0, 2)]?.[facts.unit];
  const amount = word ? `${facts?.count} ${word}` : size >= 1024 ? sizeText(size) : "";
  return [label, amount].filter(Boolean).join(" · ");
}
