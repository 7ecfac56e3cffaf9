import { existsSync } from "node:fs";
import { join } from "node:path";
import type { PeerMessage } from "@zundra/gateway/peer-coordination/peer-message";
import { isRecord } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";

/** One file of waiting messages, oldest first, for each account and chat. */
export class PeerMailboxes {
  readonly #folder: string;
  readonly #onProblem: (error: unknown) => void;
  /** How many messages wait in the mailboxes that have been looked into. */
  readonly #counts = new Map<string, number>();

  constructor(folder: string, onProblem: (error: unknown) => void) {
    this.#folder = folder;
    this.#onProblem = onProblem;
  }

  get exist(): boolean {
    return existsSync(this.#folder);
  }

  count(uid: string, chatId: string): number {
    const path = this.#path(uid, chatId);
    const known = this.#counts.get(path);
    if (known !== undefined) return known;
    return this.read(uid, chatId).length;
  }

  read(uid: string, chatId: string): PeerMessage[] {
    const path = this.#path(uid, chatId);
    const messages = readOrBeginAnew(path, this.#onProblem, () => readMessages(path));
    this.#counts.set(path, messages.length);
    return messages;
  }

  write(uid: string, chatId: string, messages: readonly PeerMessage[]): void {
    const path = this.#path(uid, chatId);
    atomicJson(path, { version: 1, messages });
    this.#counts.set(path, messages.length);
  }

  #path(uid: string, chatId: string): string {
    return join(this.#folder, `${sha256(JSON.stringify([uid, chatId]))}.json`);
  }
}

const readMessages = (path: string) =>
  readJsonState(path, {
    empty: () => [],
    accept: acceptMessages,
  });

function acceptMessages(document: unknown): PeerMessage[] {
  const messages = isRecord(document) && document.version === 1 ? document.messages : undefined;
  if (!Array.isArray(messages) || !messages.every(isMessage)) throw new Error("Unknown format.");
  return messages;
}

function isMessage(value: unknown): value is PeerMessage {
  if (!isRecord(value)) return false;
  const { id, fromChatId, fromTitle, message } = value;
  return [id, fromChatId, fromTitle, message].every((text) => typeof text === "string");
}
