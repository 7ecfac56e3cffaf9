import { randomUUID } from "node:crypto";
import { t } from "@zundra/localization/strings";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { ChatFiles } from "./chat-files.ts";
import { compareTexts } from "./compare-texts.ts";
import { ChatIndex } from "./chat-index.ts";
import { HeldChat } from "./held-chat.ts";
import { readHeldChats } from "./index-reader.ts";
import { nothingRecorded, type RecordedResults } from "./recorded-results.ts";
import { SdkImageReads } from "./sdk-image-reads.ts";
import { mergeTurns, normalizeTurns } from "./stored-turns.ts";
import { uniqueById } from "./unique-by-id.ts";
import { isUuid } from "./uuid.ts";

const writeDelayMs = 500;
const retryDelayMs = 5000;

export interface ChatStoreOptions {
  recorded?: RecordedResults;
  /** Told what could not be read or saved where no caller waits for it. */
  onProblem: (error: unknown) => void;
}

/**
 * All chats below one root folder. A start reads the index alone, and a chat's turns are read when it is
 * first asked for. Everything is synchronous, and nobody else writes these files.
 */
export class ChatStore {
  readonly imageReads: SdkImageReads;
  readonly #root: string;
  readonly #files: ChatFiles;
  readonly #index: ChatIndex;
  readonly #recorded: RecordedResults;
  readonly #onProblem: (error: unknown) => void;
  readonly #chats = new Map<string, HeldChat>();
  /** Chats whose files are to be written. */
  readonly #dirty = new Set<string>();
  #indexIsBehind = false;
  #timer: NodeJS.Timeout | undefined;
  #lastTimestamp = 0;

  constructor(root: string, { recorded = nothingRecorded, onProblem }: ChatStoreOptions) {
    this.#root = root;
    this.#recorded = recorded;
    this.#onProblem = onProblem;
    this.#files = new ChatFiles(root);
    this.#index = new ChatIndex(root);
    this.imageReads = new SdkImageReads(root);
    this.#load();
  }

  /** The folder that holds the chats' folders. */
  get directory(): string {
    return this.#files.directory;
  }

  create(options: Partial<ChatRecord>, id: string = randomUUID()): ChatRecord {
    if (!isUuid(id) || this.#chats.has(id)) {
      throw new Error("Invalid or duplicate chat identity.");
    }
    const time = this.nextTimestamp();
    const record: ChatRecord = {
      ...options,
      id,
      threadId: null,
      title: "New chat",
      createdAt: time,
      updatedAt: time,
      archived: false,
      status: "idle",
      turns: [],
    };
    this.#files.create(record);
    this.#chats.set(id, HeldChat.fromRecord(record));
    try {
      this.#writeAll();
    } catch (error) {
      this.#chats.delete(id);
      throw error;
    }
    return record;
  }

  /** The chat with its turns. Callers change it in place and tell `changed`. */
  get(id: string): ChatRecord {
    const chat = this.#held(id);
    if (!chat.isOpen) this.#open(chat);
    return chat.record;
  }

  /**
   * The chat as it was saved, to be looked through: it isn't kept in memory, nor mended with what other
   * files tell. Nothing comes back when `accepts` refuses the file that would have to be parsed.
   */
  peek(id: string, accepts: (json: Buffer) => boolean): ChatRecord | undefined {
    const chat = this.#held(id);
    if (chat.isOpen) return chat.record;
    const json = this.#files.readBytes(id);
    if (!accepts(json)) return undefined;
    const record = this.#files.parse(id, json);
    return { ...record, turns: mergeTurns(record.turns) };
  }

  byThread(threadId: string): ChatRecord | undefined {
    const chat = [...this.#chats.values()].find(({ summary }) => summary.threadId === threadId);
    return chat && this.get(chat.id);
  }

  /** The chats' records, newest first. Those that nobody asked for yet have no turns. */
  list(includeArchived = false): ChatRecord[] {
    return this.#ordered(includeArchived).map(({ record }) => record);
  }

  /** The same chats in short, as they were last reported. The rows are the store's own: not to be changed. */
  summaries(includeArchived = false): ChatSummary[] {
    return this.#ordered(includeArchived).map(({ summary }) => summary);
  }

  /** Grows with every change of the chat. */
  revision(id: string): number {
    return this.#chats.get(id)?.revision ?? 0;
  }

  /**
   * Saves a chat within half a second, or before returning when `immediate`. Without `touch` it keeps its
   * place in the list. A row of the list will do: the history that it lacks stays, and turns that it has are
   * added.
   */
  changed(record: ChatRecord, immediate = false, touch = true): void {
    const chat = this.#held(record.id);
    const isRow = !chat.isOpen || (record.turns.length === 0 && record !== chat.record);
    if (isRow) record.turns = uniqueById([...this.#turnsOf(chat), ...record.turns]);
    if (touch) record.updatedAt = this.nextTimestamp();
    chat.set(record);
    chat.revision += 1;
    this.#mustWrite(record.id);
    if (!immediate) return;
    const canWait = this.#index.note(this.#dirty);
    throwIfAny((canWait ? this.#writeChats() : this.#writeAll()).get(record.id));
  }

  /** Removes the chat and its files, but for attachments that chats copied from it still use. */
  delete(id: string): ChatRecord {
    const chat = this.#held(id);
    const wasDirty = this.#dirty.delete(id);
    this.#chats.delete(id);
    try {
      // First of all it leaves the index: a start must not find a chat there that has no file.
      this.#writeAll();
    } catch (error) {
      this.#chats.set(id, chat);
      if (wasDirty) this.#dirty.add(id);
      throw error;
    }
    const attachments = this.#files.attachments(id);
    const keepAttachments = [...this.#chats.values()].some(({ summary }) =>
      summary.inheritedAttachmentRoots?.includes(attachments),
    );
    this.#files.remove(id, { keepAttachments });
    return chat.record;
  }

  /** Writes everything that is not on disk yet. What fails is tried again later. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#dirty.size === 0 && !this.#indexIsBehind) return;
    try {
      const [failure] = this.#writeAll().values();
      throwIfAny(failure);
    } catch (error) {
      this.#writeLater(retryDelayMs);
      throw error;
    }
  }

  /** The time now, but later than every earlier answer. */
  nextTimestamp(): string {
    this.#lastTimestamp = Math.max(Date.now(), this.#lastTimestamp + 1);
    return new Date(this.#lastTimestamp).toISOString();
  }

  #load(): void {
    const { chats, isOldForm } = readHeldChats({
      index: this.#index,
      files: this.#files,
      normalize: (chat) => this.#normalize(chat),
      onProblem: this.#onProblem,
    });
    for (const chat of chats) this.#chats.set(chat.id, chat);
    if (!isOldForm) return;
    for (const id of this.#chats.keys()) this.#dirty.add(id);
    const [failure] = this.#writeChats().values();
    // The old index is replaced only when every chat has a file of its own.
    throwIfAny(failure);
    this.#writeAll();
  }

  #held(id: string): HeldChat {
    const chat = this.#chats.get(id);
    if (!chat) throw new Error(t("error.chatNotFound"));
    return chat;
  }

  #ordered(includeArchived: boolean): HeldChat[] {
    return [...this.#chats.values()]
      .filter(({ summary }) => includeArchived || !summary.archived)
      .toSorted((a, b) => compareTexts(b.summary.updatedAt, a.summary.updatedAt));
  }

  #normalize(record: ChatRecord): boolean {
    return normalizeTurns(this.#root, record, this.#recorded);
  }

  /** Reads the turns. The record stays the same object, for callers that have it from the list. */
  #open(chat: HeldChat): void {
    const { record } = chat;
    const { id, status } = record;
    const saved = this.#files.read(id);
    const isImproved = this.#normalize(saved);
    for (const field of Object.keys(record)) {
      if (!(field in saved)) delete record[field as keyof ChatRecord];
    }
    chat.set(Object.assign(record, saved, { status }));
    if (isImproved) this.#mustWrite(id);
  }

  #turnsOf({ id, record, isOpen }: HeldChat): TurnRecord[] {
    if (isOpen) return record.turns;
    const saved = this.#files.read(id);
    this.#normalize(saved);
    return saved.turns;
  }

  #mustWrite(id: string): void {
    this.#dirty.add(id);
    this.#indexIsBehind = true;
    this.#writeLater(writeDelayMs);
  }

  #writeLater(delayMs: number): void {
    this.#timer ??= setTimeout(() => {
      try {
        this.flush();
      } catch (error) {
        this.#onProblem(error);
      }
    }, delayMs);
  }

  /** Gives the failures by chat. Those chats stay to be written, and don't hold up the others. */
  #writeChats(): Map<string, unknown> {
    const failures = new Map<string, unknown>();
    for (const id of this.#dirty) {
      try {
        this.#files.write(this.#held(id).record);
        this.#dirty.delete(id);
      } catch (error) {
        failures.set(id, error);
      }
    }
    return failures;
  }

  #writeAll(): Map<string, unknown> {
    this.#index.note(this.#dirty);
    const failures = this.#writeChats();
    this.#index.write(this.#ordered(true).map(({ row }) => row));
    this.#indexIsBehind = failures.size > 0;
    if (failures.size === 0) this.#index.clearNotes();
    return failures;
  }
}

function throwIfAny(error: unknown): void {
  if (error !== undefined) throw error;
}
