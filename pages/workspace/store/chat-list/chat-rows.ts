import { compareTexts } from "@zundra/protocol/compare-texts";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import { keepUnchanged } from "../keep-unchanged.ts";
import type { ChatRow } from "../snapshot.ts";

/** The chats of the program, as answers and events tell them. */
export class ChatRows {
  readonly #rows = new Map<string, ChatRow>();
  /** When events last told of a chat, also of its end. */
  readonly #toldAt = new Map<string, number>();
  readonly #deleted = new Set<string>();
  #revision = 0;

  /** Note it before asking for the list. */
  get revision(): number {
    return this.#revision;
  }

  get(chatId: string): ChatRow | undefined {
    return this.#rows.get(chatId);
  }

  all(): ChatRow[] {
    return [...this.#rows.values()];
  }

  /** Events have told of the chat since. */
  isNewerThan(chatId: string, revision: number): boolean {
    return (this.#toldAt.get(chatId) ?? 0) > revision;
  }

  /** Drops whatever isn't in the whole list, but for what has happened since it was asked for. */
  keepOnly(rows: readonly ChatRow[], askedAt: number): void {
    const listed = new Set(rows.map(({ id }) => id));
    for (const id of this.#rows.keys()) {
      if (!listed.has(id) && !this.isNewerThan(id, askedAt)) this.#rows.delete(id);
    }
  }

  /** Takes a row of the list. */
  read(row: ChatRow, askedAt: number): void {
    if (this.isNewerThan(row.id, askedAt)) return;
    const known = this.#rows.get(row.id);
    const now = keepUnchanged(known, row);
    if (now !== known) this.#rows.set(row.id, now);
  }

  /** False when it comes later than what it tells of. */
  updated(chat: ChatSummary, isLate = false): boolean {
    if (this.#deleted.has(chat.id)) return true;
    if (isLate) return false;
    const { agentCommands: _commands, agentThreads: _threads, ...fields } = chat;
    const { scheduledTaskCount = 0, hasSavedDraft = false } = this.#rows.get(chat.id) ?? {};
    return this.told({ ...fields, scheduledTaskCount, hasSavedDraft });
  }

  /** Takes a row as news have it. False when a newer one is known. */
  told(row: ChatRow): boolean {
    const known = this.#rows.get(row.id);
    if (known && row.updatedAt < known.updatedAt) return false;
    this.#rows.set(row.id, keepUnchanged(known, row));
    this.#tell(row.id);
    return true;
  }

  isDeleted(chatId: string): boolean {
    return this.#deleted.has(chatId);
  }

  confirm(chatId: string, values: Partial<ChatSummary>): void {
    const row = this.#rows.get(chatId);
    if (row) this.#rows.set(chatId, { ...row, ...values });
  }

  delete(chatId: string): void {
    this.#deleted.add(chatId);
    this.#rows.delete(chatId);
    this.#tell(chatId);
  }

  clear(): void {
    this.#rows.clear();
    this.#toldAt.clear();
    this.#deleted.clear();
  }

  #tell(chatId: string): void {
    this.#revision += 1;
    this.#toldAt.set(chatId, this.#revision);
  }
}

/** ISO times; the one that was active last comes first. */
const comesBefore = (a: ChatRow, b: ChatRow) => a.updatedAt > b.updatedAt;

export const sortedRows = (rows: readonly ChatRow[]): ChatRow[] =>
  rows.toSorted((a, b) => compareTexts(b.updatedAt, a.updatedAt));

/** The list with one row as it is now, or without it. The others stay where they are. */
export function withRow(
  rows: readonly ChatRow[],
  chatId: string,
  row: ChatRow | undefined,
): readonly ChatRow[] {
  const place = rows.findIndex(({ id }) => id === chatId);
  const known = rows[place];
  if (known === row) return rows;
  if (known && row && known.updatedAt === row.updatedAt) return rows.with(place, row);
  const others = known ? rows.toSpliced(place, 1) : rows;
  if (!row) return others;
  const next = others.findIndex((other) => !comesBefore(other, row));
  return others.toSpliced(next < 0 ? others.length : next, 0, row);
}
