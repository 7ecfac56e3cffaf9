import type { ChatAttachment, ContextReference } from "@zundra/protocol/records/attachment";
import { runtimePathDisplay } from "../paths/path-labels.ts";
import { withVisibleMarks } from "../visible-marks.ts";

export type ReferenceKind = ContextReference["kind"];

/** What isn't a file has an address in place of a path; its id holds no sign before the blank. */
const address =
  /^zundra-context-reference:(conversation|project|device|skill|rule|folder|file)\/([ -.0-\uFFFF]+)/i;

const addressOf = ({ path }: Pick<ChatAttachment, "path">) => address.exec(path);

export const referenceKind = (attachment: ChatAttachment): ReferenceKind | undefined =>
  attachment.reference?.kind ??
  (addressOf(attachment)?.[1]?.toLowerCase() as ReferenceKind | undefined);

const withoutPicture = new Set<string | undefined>([
  "conversation",
  "project",
  "device",
  "skill",
  "rule",
]);

/** It stands for something that shows by its name alone, and not as a file. */
export const isShownByName = (attachment: ChatAttachment): boolean =>
  withoutPicture.has(referenceKind(attachment));

/** The chat, project or device that the attachment tells of. */
export const referenceSourceId = (attachment: ChatAttachment): string | undefined =>
  attachment.reference?.sourceId || addressOf(attachment)?.[2];

export const referenceChipKind = (attachment: ChatAttachment): ReferenceKind =>
  referenceKind(attachment) ?? (attachment.kind === "folder" ? "folder" : "file");

/** Conversations and projects are handed over as texts; their names needn't say so. */
export const mentionLabel = (name: string, kind: string | undefined): string =>
  withVisibleMarks(
    kind === "conversation" || kind === "project" ? name.replace(/\.txt$/i, "") : name,
  );

export function lineRangeSuffix({ reference }: Pick<ChatAttachment, "reference">): string {
  const { startLine, endLine } = reference ?? {};
  if (!startLine) return "";
  return ` · L${startLine}${endLine && endLine !== startLine ? `–${endLine}` : ""}`;
}

export const referenceLabel = (attachment: ChatAttachment): string =>
  mentionLabel(attachment.name, referenceKind(attachment)) + lineRangeSuffix(attachment);

const noPath =
  /^(?:cloud:\/\/|browser:\/\/|git:\/\/|zundra-attachment:|zundra-local-context:|zundra-context-reference:)/i;

/** Where something lies, for a tooltip; nothing where its label says so already. */
export function referencePathTooltip(
  path: string | null | undefined,
  label = "",
): string | undefined {
  const trimmed = (path ?? "").trim();
  if (!trimmed || noPath.test(trimmed)) return undefined;
  const shown = runtimePathDisplay(trimmed);
  return shown === label.trim() ? undefined : shown;
}
