import { randomUUID } from "node:crypto";
import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { UserError } from "@zundra/protocol/user-error";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { doAtOnce, doInSteps, type PausingWork } from "@zundra/system/steps";
import type { ChatPart } from "./chat-changes.ts";
import { ChatFolders } from "./chat-folders.ts";
import { ChatIndex } from "./disk/chat-index.ts";
import { ChatSaver } from "./disk/chat-saver.ts";
import { summarize } from "./chat-summary.ts";
import { compareTexts } from "@zundra/protocol/compare-texts";
import { type ChatFields, HeldChat } from "./held-chat.ts";
import { findChats } from "./disk/index-reader.ts";
import { nothingRecorded, type RecordedResults } from "./repairs/recorded-results.ts";
import { SdkImageReads } from "./repairs/sdk-image-reads.ts";
import { mergeTurns, normalizeTurns } from "./disk/stored-turns.ts";
import { isUuid } from "../uuid.ts";

/** A chat that nobody has used for so long leaves the memory. */
const restMs = 5 * 60_000;

export interface ChatStoreOptions {
  recorded?: RecordedResults;
  /** Told what could not be read or saved where no caller waits for it. */
  onProblem: (error: unknown) => void;
  clock?: Clock;
}

/**
 * All chats below one root folder. A start reads the index alone, and a chat's turns are read when it is
 * opened. Nobody else writes these files.
 */
export class ChatStore {
  readonly imageReads: SdkImageReads;
  readonly #root: string;
  readonly #folders: ChatFolders;
  readonly #index: ChatIndex;
  readonly #saver: ChatSaver;
  readonly #recorded: RecordedResults;
  readonly #onProblem: (error: unknown) => void;
  readonly #clock: Clock;
  #cancelRest: (() => void) | undefined;
  readonly #chats = new Map<string, HeldChat>();
  #lastTimestamp = 0;

  constructor(root: string, options: ChatStoreOptions) {
    const { recorded = nothingRecorded, onProblem, clock = steadyClock } = options;
    this.#root = root;
    this.#recorded = recorded;
    this.#onProblem = onProblem;
    this.#clock = clock;
    this.#folders = new ChatFolders(root);
    this.#index = new ChatIndex(root, onProblem);
    this.#saver = new ChatSaver({
      index: this.#index,
      chats: () => this.#ordered(),
      isHeld: (chat) => this.#chats.get(chat.id) === chat,
      clock,
      onProblem,
    });
    this.imageReads = new SdkImageReads(root);
    this.#load();
  }

  /** The folder that holds the chats' folders. */
  get directory(): string {
    return this.#folders.directory;
  }

  create(options: Partial<ChatRecord>, id: string = randomUUID()): ChatRecord {
    if (!isUuid(id) || this.#chats.has(id)) throw duplicate();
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
    const chat = new HeldChat(this.#folders, summarize(record));
    try {
      chat.files.create(record);
    } catch (error) {
      throw (error as NodeJS.ErrnoException).code === "EEXIST" ? duplicate(error) : error;
    }
    this.#chats.set(id, chat);
    chat.hold(record);
    this.#use(chat);
    this.#saver.list(chat);
    return record;
  }

  /**
   * The chat with its turns, to be awaited before anything works on the chat. It is read without holding up
   * the program. Callers change the record in place and tell `changed`.
   */
  async open(id: string): Promise<ChatRecord> {
    const chat = this.#held(id);
    this.#use(chat);
    if (chat.open) return chat.open.record;
    chat.opening ??= this.#read(chat).finally(() => (chat.opening = undefined));
    return chat.opening;
  }

  /** The same for those who can't wait. They hold up the program if nobody has opened the chat of late. */
  get(id: string): ChatRecord {
    const chat = this.#held(id);
    this.#use(chat);
    if (chat.open) return chat.open.record;
    const record = chat.files.readAtOnce();
    const isImproved = doAtOnce(normalizeTurns(this.#root, record, this.#recorded));
    return this.#hold(chat, record, isImproved);
  }

  /**
   * The chat as it was saved, to be looked through: it isn't kept in memory, nor mended with what other
   * files tell. Nothing comes back when `accepts` refuses the texts that would have to be parsed.
   */
  async peek(
    id: string,
    accepts: (texts: readonly Buffer[]) => PausingWork<boolean>,
  ): Promise<ChatRecord | undefined> {
    const { loaded, files } = this.#held(id);
    if (loaded) return loaded.record;
    const record = await files.readIf(accepts);
    return record && { ...record, turns: mergeTurns(record.turns) };
  }

  /** The open chat that has this thread. */
  byThread(threadId: string): ChatRecord | undefined {
    const isOwner = ({ loaded }: HeldChat) => loaded?.record.threadId === threadId;
    return [...this.#chats.values()].find(isOwner)?.loaded?.record;
  }

  /** The chats in short, as they were last reported, newest first. They are the store's own: not to be changed. */
  summaries(includeArchived = false): ChatSummary[] {
    const summaries = this.#ordered().map(({ summary }) => summary);
    return includeArchived ? summaries : summaries.filter(({ archived }) => !archived);
  }

  summary(id: string): ChatSummary | undefined {
    return this.#chats.get(id)?.summary;
  }

  /** Grows with every change of the chat. */
  revision(id: string): number {
    return this.#chats.get(id)?.revision ?? 0;
  }

  /**
   * Saves an open chat within half a second, or before returning when `immediate`. Without `touch` it keeps
   * its place in the list. `part` tells what has changed besides the chat's own fields, and spares looking
   * for it: while a turn streams, it should never be missing. Without it, the last turn and new ones are
   * saved by then, and all others a little later. For a chat that gets many turns at once, as a copy does,
   * rather wait for `flush`.
   */
  changed(record: ChatRecord, immediate = false, touch = true, part?: ChatPart): void {
    const chat = this.#held(record.id);
    if (chat.open?.record !== record) throw new Error("Only an open chat can be saved.");
    chat.open.changes.add(part);
    this.#save(chat, immediate, touch);
  }

  /** Changes fields of any chat, open or not, and saves it in the same way. */
  setFields(id: string, fields: ChatFields, immediate = false, touch = true): void {
    const chat = this.#held(id);
    chat.setFields(fields);
    this.#save(chat, immediate, touch);
  }

  /** Removes the chat and its files, but for attachments that chats copied from it still use. */
  delete(id: string): ChatSummary {
    const chat = this.#held(id);
    this.#folders.markDeleted(id);
    this.#chats.delete(id);
    this.#saver.forget(chat);
    this.#removeFiles(id);
    return chat.summary;
  }

  /** Writes every chat and the index into their own files. What fails is tried again later. */
  flush(): Promise<void> {
    return this.#saver.flush();
  }

  /** As `flush`, but what fails is not tried again. The store can be used on. */
  stop(): Promise<void> {
    this.#cancelRest?.();
    this.#cancelRest = undefined;
    return this.#saver.stop();
  }

  /** The time now, but later than every earlier answer. */
  nextTimestamp(): string {
    this.#lastTimestamp = Math.max(Date.now(), this.#lastTimestamp + 1);
    return new Date(this.#lastTimestamp).toISOString();
  }

  #load(): void {
    const found = findChats({
      index: this.#index,
      folders: this.#folders,
      onProblem: this.#onProblem,
    });
    for (const summary of found.summaries) {
      const chat = new HeldChat(this.#folders, summary);
      this.#chats.set(summary.id, chat);
      if (found.changed.has(summary.id)) this.#saver.recover(chat);
    }
    for (const id of found.deleted) this.#removeFiles(id);
    if (this.#index.isBehind) this.#saver.saveIndexLater();
    // The old index is replaced only when every chat has a file of its own.
    for (const record of found.old ?? []) this.#takeOver(record);
    if (found.old) this.#index.writeAtOnce(this.#ordered().map(({ row }) => row));
  }

  #takeOver(record: ChatRecord): void {
    doAtOnce(normalizeTurns(this.#root, record, this.#recorded));
    const chat = new HeldChat(this.#folders, summarize(record));
    chat.files.create(record, true);
    this.#chats.set(record.id, chat);
  }

  #held(id: string): HeldChat {
    const chat = this.#chats.get(id);
    if (!chat) throw new UserError("error.chatNotFound");
    return chat;
  }

  #ordered(): HeldChat[] {
    return [...this.#chats.values()].toSorted((a, b) =>
      compareTexts(b.summary.updatedAt, a.summary.updatedAt),
    );
  }

  async #read(chat: HeldChat): Promise<ChatRecord> {
    const record = await chat.files.read();
    const isImproved = await doInSteps(normalizeTurns(this.#root, record, this.#recorded));
    this.#held(chat.id);
    return this.#hold(chat, record, isImproved);
  }

  #hold(chat: HeldChat, record: ChatRecord, isImproved: boolean): ChatRecord {
    // Somebody could not wait, and has the chat already.
    if (chat.open) return chat.open.record;
    const { changes } = chat.hold(record);
    if (isImproved) {
      changes.add(undefined);
      this.#saver.saveLater(chat);
    }
    return record;
  }

  #use(chat: HeldChat): void {
    chat.usedAt = this.#clock.now();
    this.#cancelRest ??= this.#letGoIn(restMs);
  }

  /** A timer doesn't keep the store of a workbench that has ended. */
  #letGoIn(delayMs: number): () => void {
    const store = new WeakRef(this);
    return this.#clock.after(delayMs, () => store.deref()?.letGo());
  }

  /** Lets go of chats that rest. The store does so by itself. */
  letGo(): void {
    const open = [...this.#chats.values()].filter(({ loaded }) => loaded);
    const resting = open.filter(
      (chat) =>
        this.#clock.now() - chat.usedAt >= restMs &&
        !isChatActive(chat.summary) &&
        this.#saver.isSaved(chat),
    );
    for (const chat of resting) chat.letGo();
    const isDone = resting.length === open.length;
    this.#cancelRest = isDone ? undefined : this.#letGoIn(restMs / 5);
  }

  #save(chat: HeldChat, immediate: boolean, touch: boolean): void {
    this.#use(chat);
    chat.report(touch ? this.nextTimestamp() : undefined);
    if (immediate) this.#saver.saveNow(chat);
    else this.#saver.saveLater(chat);
  }

  #removeFiles(id: string): void {
    const attachments = this.#folders.attachments(id);
    const keepAttachments = [...this.#chats.values()].some(({ summary }) =>
      summary.inheritedAttachmentRoots?.includes(attachments),
    );
    try {
      this.#index.remove(id);
      this.#folders.remove(id, { keepAttachments });
    } catch (error) {
      // The chat is gone all the same. The next start removes the rest.
      this.#onProblem(error);
    }
  }
}

function duplicate(cause?: unknown): Error {
  return new Error("Invalid or duplicate chat identity.", { cause });
}
