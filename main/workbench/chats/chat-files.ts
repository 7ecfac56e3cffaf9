import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { isRecord } from "@zundra/protocol/values";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";

/** One folder for each chat, with all that belongs to it. */
export class ChatFiles {
  readonly directory: string;

  constructor(root: string) {
    this.directory = join(root, "chats");
    mkdirSync(this.directory, { recursive: true, mode: 0o700 });
  }

  attachments(id: string): string {
    return join(this.directory, id, "attachments");
  }

  /** The chat's file as it stands. */
  readBytes(id: string): Buffer {
    try {
      return readFileSync(this.#path(id));
    } catch (error) {
      throw unreadable(error);
    }
  }

  read(id: string): ChatRecord {
    return this.parse(id, this.readBytes(id));
  }

  parse(id: string, bytes: Buffer): ChatRecord {
    let value: unknown;
    try {
      value = JSON.parse(bytes.toString());
    } catch (error) {
      throw unreadable(error);
    }
    return this.check(id, value);
  }

  check(id: string, value: unknown): ChatRecord {
    if (!isChat(value) || value.id !== id) throw unreadable();
    return value;
  }

  /** Writes a new chat. A chat in its place that the index had lost is kept under another name. */
  create(chat: ChatRecord): void {
    const path = this.#path(chat.id);
    if (existsSync(path)) renameSync(path, `${path}.${randomUUID()}.kept`);
    this.write(chat);
  }

  write(chat: ChatRecord): void {
    const path = this.#path(chat.id);
    makeParentFolders(path);
    replaceFile(path, JSON.stringify(chat));
  }

  remove(id: string, { keepAttachments }: { keepAttachments: boolean }): void {
    const path = keepAttachments ? this.#path(id) : join(this.directory, id);
    rmSync(path, { recursive: true, force: true });
  }

  #path(id: string): string {
    return join(this.directory, id, "chat.json");
  }
}

function unreadable(cause?: unknown): Error {
  return new Error(t("error.historyUnreadable"), { cause });
}

/** Looks as far as the program itself builds on; what else turns and items hold is the engines' matter. */
function isChat(value: unknown): value is ChatRecord {
  return isRecord(value) && Array.isArray(value.turns) && value.turns.every(isTurn);
}

function isTurn(value: unknown): boolean {
  return isRecord(value) && typeof value.id === "string" && isItemList(value.items);
}

function isItemList(value: unknown): boolean {
  return Array.isArray(value) && value.every(isItem);
}

function isItem(value: unknown): boolean {
  return isRecord(value) && (!Array.isArray(value.items) || isItemList(value.items));
}
