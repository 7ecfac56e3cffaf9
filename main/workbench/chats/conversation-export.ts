import { randomUUID } from "node:crypto";
import {
  constants,
  copyFileSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
} from "node:fs";
import { basename, dirname, extname, join, parse } from "node:path";
import { pathBaseName } from "@zundra/protocol/paths";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { isRecord, textStart } from "@zundra/protocol/values";
import { replaceFile } from "@zundra/system/replace-file";
import { type ExportFormat, renderConversationExport } from "./conversation-text.ts";

const maximumNameLength = 180;

/** Names of our own private files, which must neither leave nor be replaced. */
const privateNames = new Set(["credentials.json", "replay.json"]);

export interface ExportOptions {
  format: ExportFormat;
  /** Attachments to copy beside the export. */
  attachmentIds?: string[];
}

/** Everything that the user attached to the chat's messages, each once. */
export function conversationAttachments(chat: ChatRecord): ChatAttachment[] {
  const found = new Map<string, ChatAttachment>();
  const items = chat.turns.flatMap((turn) => turn.items);
  for (const { type, attachments } of items) {
    if (type !== "userMessage" || !Array.isArray(attachments)) continue;
    for (const attachment of attachments.filter(isComplete)) {
      const known = found.get(attachment.id);
      if (known && known.path !== attachment.path) {
        throw new Error("Ambiguous attachment identity.");
      }
      found.set(attachment.id, attachment);
    }
  }
  return [...found.values()];
}

function isComplete(value: unknown): value is ChatAttachment {
  return (
    isRecord(value) && [value.id, value.name, value.path].every((text) => typeof text === "string")
  );
}

/**
 * Writes the conversation to `target`, whole or not at all, with the chosen attachments in a folder beside
 * it. `validate` tells whether an attachment may still be read.
 */
export function writeConversationExport(
  chat: ChatRecord,
  target: string,
  options: ExportOptions,
  validate: (attachment: ChatAttachment) => boolean,
): { path: string; attachments: number } {
  checkOptions(options);
  if (isPrivate(target)) throw new Error("Choose a different export filename.");
  const previous = lookAt(target);
  const attachments = chooseAttachments(chat, options.attachmentIds ?? [], validate);
  const copies = new AttachmentCopies(target);
  try {
    const paths = new Map(attachments.map((attachment) => [attachment.id, copies.add(attachment)]));
    replaceFile(target, renderConversationExport(chat, options.format, paths), {
      ...(previous && { mode: previous.mode }),
      temporaryPath: join(dirname(target), `.zundra-export-${randomUUID()}.tmp`),
      beforeReplace: () => refuseChange(target, previous),
    });
  } catch (error) {
    copies.remove();
    throw error;
  }
  return { path: target, attachments: attachments.length };
}

function checkOptions(options: unknown): void {
  const { format, attachmentIds = [] } = isRecord(options) ? options : {};
  const hasFormat = format === "markdown" || format === "json";
  const hasIds =
    Array.isArray(attachmentIds) && attachmentIds.every((id) => typeof id === "string");
  if (!hasFormat || !hasIds) throw new Error("Invalid export options.");
}

function isPrivate(path: string): boolean {
  return privateNames.has(pathBaseName(path).toLowerCase());
}

interface ExistingFile {
  content: Buffer;
  mode: number;
}

function lookAt(target: string): ExistingFile | undefined {
  const status = lstatSync(target, { throwIfNoEntry: false });
  if (!status) return undefined;
  if (!status.isFile()) throw new Error("Choose a regular file for export.");
  return { content: readFileSync(target), mode: status.mode & 0o777 };
}

function refuseChange(target: string, previous: ExistingFile | undefined): void {
  const status = lstatSync(target, { throwIfNoEntry: false });
  const isUnchanged = previous
    ? status?.isFile() && readFileSync(target).equals(previous.content)
    : !status;
  if (!isUnchanged) throw new Error("The export destination changed. Choose another file.");
}

function chooseAttachments(
  chat: ChatRecord,
  ids: readonly string[],
  validate: (attachment: ChatAttachment) => boolean,
): ChatAttachment[] {
  const attachments = conversationAttachments(chat);
  if (!ids.every((id) => attachments.some((attachment) => attachment.id === id))) {
    throw new Error("An export attachment is no longer available.");
  }
  const chosen = attachments.filter(({ id }) => ids.includes(id));
  const isAvailable = (attachment: ChatAttachment) =>
    attachment.kind !== "folder" &&
    !isPrivate(attachment.name) &&
    validate(attachment) &&
    lstatSync(attachment.path, { throwIfNoEntry: false })?.isFile();
  if (!chosen.every(isAvailable)) {
    throw new Error(
      "A selected attachment is unavailable for export. Remove it or select it again.",
    );
  }
  return chosen;
}

/** The folder with the attachments of one export, made when there is a first one. */
class AttachmentCopies {
  readonly #folder: string;
  readonly #paths: string[] = [];

  constructor(target: string) {
    const name = `${parse(target).name}.assets-${randomUUID().slice(0, 8)}`;
    this.#folder = join(dirname(target), name);
  }

  /** Gives the way from the export to the copy. */
  add({ name, path }: ChatAttachment): string {
    if (this.#paths.length === 0) mkdirSync(this.#folder, { mode: 0o700 });
    // An attached chat is called by its title.
    const ending = extname(name) ? "" : extname(path);
    const copy = `${this.#paths.length + 1}-${portableName(name + ending)}`;
    this.#paths.push(join(this.#folder, copy));
    copyFileSync(path, join(this.#folder, copy), constants.COPYFILE_EXCL);
    return `${basename(this.#folder)}/${copy}`;
  }

  /** Leaves what others may have put there. */
  remove(): void {
    if (this.#paths.length === 0) return;
    for (const path of this.#paths) rmSync(path, { force: true });
    try {
      rmdirSync(this.#folder);
    } catch {
      // It isn't empty.
    }
  }
}

/** A name that every system takes. */
function portableName(name: string): string {
  const cleaned = pathBaseName(name).replace(/[^ -\uFFFF]|["<>:/\\|?*]/g, "_");
  return textStart(cleaned, maximumNameLength) || "attachment";
}
