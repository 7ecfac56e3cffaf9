import { existsSync, readFileSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { onceLetGo, statePatienceMs } from "@zundra/system/held-file";
import {
  makeParentFolders,
  removeUnfinished,
  replaceFile,
  replaceFileInSteps,
} from "@zundra/system/replace-file";
import { doAtOnce, doInSteps, type PausingWork, quickBytes } from "@zundra/system/steps";
import { applyChanges, summaryOfChange } from "../chat-changes.ts";
import { chatText, isWholeChat, parseChat } from "./chat-text.ts";
import { NewerLines } from "./newer-lines.ts";

/** One chat on disk: its file, and lines with what has changed since that was written. */
export class StoredChat {
  readonly #id: string;
  readonly #path: string;
  readonly #newer: NewerLines;
  /** Bytes of the chat's file. */
  #size: number | undefined;
  /** How often the file was replaced. */
  #writes = 0;

  /** `directory` holds a folder for each chat. */
  constructor(directory: string, id: string) {
    this.#id = id;
    this.#path = join(directory, id, "chat.json");
    this.#newer = new NewerLines(this.#path);
  }

  get size(): number {
    this.#size ??= statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
    return this.#size;
  }

  /** Bytes that are newer than the chat's file. */
  get newerSize(): number {
    return this.#newer.size;
  }

  get exist(): boolean {
    return existsSync(this.#path);
  }

  /** Reads the chat without holding up anything else. */
  async read(): Promise<ChatRecord> {
    return this.#explain(async () => {
      const { text, lines } = await this.#readAll();
      return doInSteps(this.#parse(text, lines));
    });
  }

  readAtOnce(): ChatRecord {
    return readNow(() => doAtOnce(this.#parse(readFileSync(this.#path), this.#newer.read())));
  }

  /** Reads the chat only if its text is accepted. */
  async readIf(
    accepts: (texts: readonly Buffer[]) => PausingWork<boolean>,
  ): Promise<ChatRecord | undefined> {
    return this.#explain(async () => {
      const { text, lines } = await this.#readAll();
      const newer = [...lines];
      const texts = newer.length > 0 ? [text, Buffer.from(JSON.stringify(newer))] : [text];
      if (await doInSteps(accepts(texts))) {
        return doInSteps(this.#parse(text, newer));
      }
      if (!isWholeChat(text)) throw new Error("The end of the file is missing.");
      return undefined;
    });
  }

  /** The chat in short, from what is newer than its file; nothing when there is nothing. */
  newestSummary(): ChatSummary | undefined {
    return readNow(() => {
      for (const line of this.#newer.readBackwards()) {
        const summary = summaryOfChange(line, this.#id);
        if (summary) return summary;
      }
      return undefined;
    });
  }

  /** For a new chat. Fails with `EEXIST` for one that is there already, unless it may be replaced. */
  create(chat: ChatRecord, mayReplace = false): void {
    makeParentFolders(this.#path);
    replaceFile(this.#path, [...chatText(chat)].join(""), { onlyNew: !mayReplace });
  }

  add(line: string, flush: boolean): void {
    makeParentFolders(this.#path);
    this.#newer.add(line, flush);
  }

  /**
   * Writes the whole chat anew, in steps; a failure of `beforeReplace` calls it off. Without a record, that
   * is what the files hold. What comes back removes the older lines beside the file.
   */
  async write(open: ChatRecord | undefined, beforeReplace: () => void): Promise<() => void> {
    const removeOlder = this.#newer.renew();
    const chat = open ?? (await this.read());
    makeParentFolders(this.#path);
    this.#size = await replaceFileInSteps(this.#path, chatText(chat), { beforeReplace });
    this.#writes += 1;
    return removeOlder;
  }

  /** Removes what killed writes have left. */
  clear(): void {
    if (existsSync(dirname(this.#path))) removeUnfinished(this.#path, 0);
  }

  /** Reads the file with the lines that are newer than it. */
  async #readAll(): Promise<{ text: Buffer; lines: Iterable<unknown> }> {
    for (;;) {
      const writes = this.#writes;
      // Waiting for another thread takes longer than reading a short chat.
      const isLong = this.size > quickBytes;
      const text = isLong ? await readFile(this.#path) : readFileSync(this.#path);
      const lines = this.#newer.read();
      if (writes === this.#writes) return { text, lines };
    }
  }

  *#parse(text: Buffer, lines: Iterable<unknown>): PausingWork<ChatRecord> {
    const chat = yield* parseChat(text);
    if (!isChat(chat) || chat.id !== this.#id) throw new Error("This is no chat, or another one.");
    yield* applyChanges(chat, lines);
    if (!isChat(chat)) throw new Error("The newest changes are damaged.");
    return chat;
  }

  async #explain<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      throw unreadable(error);
    }
  }
}

/** For a list of chats, which would lack the one whose file is only held for a moment. */
function readNow<Result>(read: () => Result): Result {
  try {
    return onceLetGo(statePatienceMs, read);
  } catch (error) {
    throw unreadable(error);
  }
}

export function unreadable(cause: unknown): Error {
  return new UserError("error.historyUnreadable", {}, { cause });
}

/** Looks as far as the program itself builds on; what else turns and items hold is the engines' matter. */
export function isChat(value: unknown): value is ChatRecord {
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
