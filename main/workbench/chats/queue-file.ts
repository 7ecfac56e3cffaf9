import { lstatSync, realpathSync } from "node:fs";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { QueuedMessage, QueuePauseReason } from "@zundra/protocol/records/queue";
import { isRecord } from "@zundra/protocol/values";
import { readJsonState } from "@zundra/system/json-state";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";

export const maximumTextLength = 200_000;

const unreadable = "Queued messages could not be read. Their original file was preserved.";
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
  throw new Error("One of the queued attachments is unavailable. Attach it again before sending.");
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

/** The queued messages of all chats, in their order. */
export function readQueue(path: string): QueuedMessage[] {
  const document = readJsonState<unknown>(path, {
    empty: () => undefined,
    accept: (value) => value,
    problem: unreadable,
  });
  if (document === undefined) return [];
  if (
    !isRecord(document) ||
    document.version !== 1 ||
    !Array.isArray(document.items) ||
    !isRecord(document.paused)
  ) {
    throw new Error(
      "This queued-message format is newer than Zundra. Existing messages were preserved.",
    );
  }
  const items = document.items as unknown[];
  const ids = new Set<string>();
  for (const item of items) {
    if (!isMessage(item) || ids.has(item.id)) throw new Error(unreadable);
    ids.add(item.id);
    checkAttachments(item.attachments);
  }
  if (!Object.entries(document.paused).every(([id, why]) => isChatId(id) && isPauseReason(why))) {
    throw new Error(
      "Queued-message settings could not be read. Their original file was preserved.",
    );
  }
  return items as QueuedMessage[];
}

function isMessage(value: unknown): value is QueuedMessage {
  return (
    isRecord(value) &&
    typeof value.id === "string" &&
    value.id !== "" &&
    isChatId(value.chatId) &&
    typeof value.text === "string" &&
    value.text.length <= maximumTextLength &&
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
