import { turnActivityTime } from "@zundra/protocol/chat-list";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";

/**
 * A chat as the store has it in memory: at first only its row of the index, later the whole record. With
 * thousands of chats it matters that rows and their texts are made once and not at every listing.
 */
export class HeldChat {
  readonly id: string;
  /** Grows with every change. */
  revision = 0;
  /** Whether the record has its turns. */
  isOpen: boolean;
  #record: ChatRecord | undefined;
  #summary: ChatSummary | undefined;
  #row: string | undefined;

  private constructor(id: string, isOpen: boolean) {
    this.id = id;
    this.isOpen = isOpen;
  }

  static fromRecord(record: ChatRecord): HeldChat {
    const chat = new HeldChat(record.id, true);
    chat.#record = record;
    return chat;
  }

  static fromSummary(summary: ChatSummary): HeldChat {
    const chat = new HeldChat(summary.id, false);
    chat.#summary = summary;
    return chat;
  }

  /** Without turns as long as the chat is not open. Always the same object until another is set. */
  get record(): ChatRecord {
    this.#record ??= withoutCounts(this.#summary as ChatSummary);
    return this.#record;
  }

  /** What the record was when it was last set. */
  get summary(): ChatSummary {
    this.#summary ??= summarize(this.#record as ChatRecord);
    return this.#summary;
  }

  /** The summary as the index has it. */
  get row(): string {
    this.#row ??= JSON.stringify(this.summary);
    return this.#row;
  }

  /** Takes a record with its turns. */
  set(record: ChatRecord): void {
    this.#record = record;
    this.#summary = undefined;
    this.#row = undefined;
    this.isOpen = true;
  }
}

export function summarize(record: ChatRecord): ChatSummary {
  const { turns, ...fields } = record;
  const lastTurnActivityAt = turnActivityTime(turns.at(-1));
  return Object.assign(fields, {
    turnCount: turns.length,
    ...(lastTurnActivityAt && { lastTurnActivityAt }),
  });
}

function withoutCounts(summary: ChatSummary): ChatRecord {
  const { turnCount: _turnCount, lastTurnActivityAt: _lastTurnActivityAt, ...fields } = summary;
  return Object.assign(fields, { turns: [] });
}
