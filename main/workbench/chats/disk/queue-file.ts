import { lstatSync, realpathSync } from "node:fs";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { longestMessage } from "@zundra/protocol/records/chat-input";
import type { QueuedMessage, QueuePauseReason } from "@zundra/protocol/records/queue";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { readJsonState } from "@zundra/system/json-state";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";

const pauseReasons = new Set<unknown>(["manual", "failed", "interrupted", "restarted"]);
const statuses = new Set<unknown>(["queued", "paused", "sending"]);

export function isChatId(value: unknown): value is string {
  return typeof value === "string" && /^[\w-]{1,128}$/.test(value);
}

export function isPauseReason(value: unknown): value is QueuePauseReason {
  return pauseReasons.has(value);
}

export function checkAttachments(attachments: readonly unknown[]): void {
  if (attachments.every(isAttachment)) return;
  throw new UserError("drafts.attachmentsUnavailable");
}

function isAttachment(value: unknown): value is ChatAttachment {
  return (
    isRecord(value) &&
    [value.id, value.name, value.path].every((text) => typeof text === "string") &&
    ["image", "file", "folder"].includes(value.kind as string) &&
    Number.isSafeInteger(value.size) &&
    (value.size as number) >= 0
  );
}

/** The queued messages of all chats, in their order. Fails for a file that can't be read whole. */
export const readQueue = (path: string): QueuedMessage[] =>
  readJsonState(path, { empty: () => [], accept: acceptQueue });

function acceptQueue(document: unknown): QueuedMessage[] {
  const { version, items, paused } = isRecord(document) ? document : {};
  if (version !== 1 || !Array.isArray(items) || !isRecord(paused)) {
    throw new Error("Unknown format.");
  }
  if (!items.every(isMessage) || new Set(items.map(({ id }) => id)).size < items.length) {
    throw new Error("A queued message is damaged.");
  }
  for (const { attachments } of items) checkAttachments(attachments);
  if (!Object.entries(paused).every(([id, why]) => isChatId(id) && isPauseReason(why))) {
    throw new Error("What holds messages back is damaged.");
  }
  return items;
}

function isMessage(value: unknown): value is QueuedMessage {
  return (
    isRecord(value) &&
    typeof value.id === "string" &&
    value.id !== "" &&
    isChatId(value.chatId) &&
    typeof value.text === "string" &&
    value.text.length <= longestMessage &&
    Array.isArray(value.attachments) &&
    statuses.has(value.status) &&
    typeof value.createdAt === "string" &&
    typeof value.updatedAt === "string"
  );
}

/** Where a link stands in the file's place, the file that it leads to is written. */
export function writeQueue(
  path: string,
  items: readonly QueuedMessage[],
  paused: Record<string, QueuePauseReason>,
): void {
  makeParentFolders(path);
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
  replaceFile(isLink ? realpathSync(path) : path, JSON.stringify({ version: 1, items, paused }));
}
