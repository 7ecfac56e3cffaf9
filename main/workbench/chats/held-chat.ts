import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { ChatChanges, withIds } from "./chat-changes.ts";
import type { ChatFolders } from "./chat-folders.ts";
import { summarize } from "./chat-summary.ts";
import type { StoredChat } from "./disk/stored-chat.ts";
import { noteSessions } from "./every-session.ts";

type OwnFields = Omit<ChatRecord, "id" | "turns" | "createdAt" | "updatedAt">;
/** Fields of a chat that can be changed without its turns. `undefined` takes an optional one away. */
export type ChatFields = { [Name in keyof OwnFields]?: OwnFields[Name] | undefined };

/** An open chat: its record, which callers change in place, and what of it isn't on disk yet. */
export interface OpenChat {
  record: ChatRecord;
  changes: ChatChanges;
}

/** By their records, as long as anybody has these. */
const openChats = new WeakMap<ChatRecord, OpenChat>();

/**
 * A chat as the store has it in memory: at first only its row of the index, the whole record while it is used. With
 * thousands of chats it matters that rows and their texts are made once and not at every listing.
 */
export class HeldChat {
  readonly id: string;
  /** Grows with every change. */
  revision = 0;
  #open: OpenChat | undefined;
  /** The record that was let go of. Whoever still has it may change it. */
  #left: WeakRef<ChatRecord> | undefined;
  /** When somebody last asked for the record. */
  usedAt = 0;
  /** Fields that were changed while the chat wasn't open. */
  fields: Partial<ChatRecord> = {};
  /** When its file may be written anew, if the chat changes all the time. */
  nextWholeAt = 0;
  /** The reading that is under way. */
  opening: Promise<ChatRecord> | undefined;
  readonly #folders: ChatFolders;
  #files: StoredChat | undefined;
  #summary: ChatSummary | undefined;
  #saved: ChatSummary;
  #row: string | undefined;

  constructor(folders: ChatFolders, summary: ChatSummary) {
    this.id = summary.id;
    this.#folders = folders;
    this.#summary = summary;
    this.#saved = summary;
  }

  /** There is never more than one record of a chat: one that somebody still has is taken back. */
  get open(): OpenChat | undefined {
    const left = this.#left?.deref();
    if (left) this.#open = openChats.get(left);
    this.#left = undefined;
    return this.#open;
  }

  /** The same, but a chat that was let go of stays so. */
  get loaded(): OpenChat | undefined {
    return this.#open;
  }

  /** The chat is on disk, and nobody needs it now. */
  letGo(): void {
    if (!this.#open) return;
    // A short text that was cut out of a long one keeps all of that in memory, until it is copied.
    const summary = structuredClone(this.summary);
    this.#saved = this.#saved === this.#summary ? summary : structuredClone(this.#saved);
    this.#summary = summary;
    this.#left = new WeakRef(this.#open.record);
    this.#open = undefined;
  }

  get files(): StoredChat {
    this.#files ??= this.#folders.filesOf(this.id);
    return this.#files;
  }

  /** What the chat was when it was last reported. */
  get summary(): ChatSummary {
    this.#summary ??= summarize((this.open as OpenChat).record);
    return this.#summary;
  }

  /** What the index may tell: the summary as the chat was last saved. After a crash, nobody has more. */
  get row(): string {
    this.#row ??= JSON.stringify(this.#saved);
    return this.#row;
  }

  /** To be called when the chat is on disk as the summary tells it. */
  markSaved(summary: ChatSummary): void {
    this.#saved = summary;
    this.#row = undefined;
  }

  /** Takes the chat as it was read from its files. What was changed meanwhile is newer. */
  hold(record: ChatRecord): OpenChat {
    const changes = new ChatChanges();
    changes.saved(withIds(record.turns));
    assignFields(record, { ...this.fields, status: this.summary.status });
    noteSessions(record);
    this.#open = { record, changes };
    openChats.set(record, this.#open);
    this.fields = {};
    this.#summary = undefined;
    return this.#open;
  }

  setFields(fields: ChatFields): void {
    if (this.open) assignFields(this.open.record, fields);
    else {
      Object.assign(this.fields, fields);
      this.#summary = assignFields({ ...this.summary }, fields);
    }
  }

  /** To be called after each change. `time` gives the chat another place in the list. */
  report(time?: string): void {
    this.revision += 1;
    if (this.open) noteSessions(this.open.record);
    if (time !== undefined && this.open) this.open.record.updatedAt = time;
    if (time !== undefined && !this.open) {
      this.fields.updatedAt = time;
      this.#summary = { ...this.summary, updatedAt: time };
    }
    if (this.open) this.#summary = undefined;
  }
}

function assignFields<Fields extends object>(target: Fields, fields: object): Fields {
  Object.assign(target, fields);
  for (const [name, value] of Object.entries(fields)) {
    if (value === undefined) delete target[name as keyof Fields];
  }
  return target;
}
