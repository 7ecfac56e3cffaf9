import { isChatActive, turnActivityTime } from "@zundra/protocol/chat-list";
import type { SessionDocument, SessionSummary } from "@zundra/protocol/session";
import { isRecord, recordsIn } from "@zundra/protocol/values";
import { answerOf, openDatabase, sha256, transact, type TransactionWork } from "./database.ts";
import { mergeHeldChat, mergeSummary, untitled } from "./merge-index.ts";
import type { NewOutboxEntry, OutboxEntry, WaitingMessage } from "./outbox-entry.ts";
import type { CachedSummary } from "./cached-summary.ts";

/** A file that was attached while the service was out of reach. */
export interface StagedAttachment {
  id: string;
  chatId: string;
  name: string;
  mimeType: string;
  size: number;
  sha256: string;
  blob: Blob;
}

/** What there is to show before the network answers. */
export interface CachedStart {
  preferences: unknown;
  view?: {
    bootstrap: unknown;
    drafts: unknown;
    summaries: CachedSummary[];
    document: SessionDocument;
    outbox: OutboxEntry[];
    personalBots: unknown;
  };
}

interface IndexPage {
  /** That the page was asked for with. */
  from: string;
  cursor: string;
  chats: readonly SessionSummary[];
  removed: readonly string[];
}

interface HeldDocument {
  id: string;
  document: SessionDocument;
  /** Milliseconds since 1970. */
  lastOpened: number;
}

const maxDocuments = 200;
/** So many records are read at once; more would hold up the page. */
const readAtOnce = 250;

/** Each answer waits for its turn in the page, so several are asked for together; and it takes time to ask. */
const mergeAtOnce = 20;

/** So many deleted chats are remembered. */
const maxRemoved = 1000;

/** What belongs to a chat, and `metadata` with those that are gone. */
const chatStores = ["summaries", "documents", "outbox", "metadata"] as const;

/**
 * A user's workspace as this computer knows it: shared by all windows of the account. Each call is
 * one transaction.
 */
export class WorkspaceCache {
  readonly #database: IDBDatabase;

  private constructor(database: IDBDatabase) {
    this.#database = database;
  }

  static async open(uid: string): Promise<WorkspaceCache> {
    if (!uid) throw new Error("A signed-in workspace identity is required");
    const name = `zundra_cache_${await sha256(uid)}`;
    return new WorkspaceCache(await openDatabase(name, 2, createStores));
  }

  close(): void {
    this.#database.close();
  }

  async metadata(name: string): Promise<unknown> {
    return this.#read(["metadata"], (stores) => answerOf(stores("metadata").get(name)));
  }

  async putMetadata(name: string, value: unknown): Promise<void> {
    await this.#write(["metadata"], async (stores) => void stores("metadata").put(value, name));
  }

  /**
   * Changes a record that several windows share: `mutate` gets what is stored now (or `initial`),
   * changes its own entries in it and leaves the others.
   */
  async mutateMetadata<Value>(
    name: string,
    initial: Value,
    mutate: (value: Value) => void,
    options: { strict?: boolean } = {},
  ): Promise<Value> {
    const work = async (stores: Stores) => {
      const metadata = stores("metadata");
      const value = ((await answerOf(metadata.get(name))) as Value | undefined) ?? initial;
      mutate(value);
      metadata.put(value, name);
      return value;
    };
    return this.#write(["metadata"], work, options);
  }

  async summaries(): Promise<CachedSummary[]> {
    return this.#read(["summaries"], (stores) => readAll<CachedSummary>(stores("summaries")));
  }

  async allDocuments(): Promise<SessionDocument[]> {
    const held = await this.#read(["documents"], (stores) =>
      readAll<HeldDocument>(stores("documents"), 1),
    );
    return held.map(({ document }) => document);
  }

  /** The chats that are kept whole. */
  async heldChats(): Promise<string[]> {
    return this.#read(["documents"], async (stores) => {
      const ids = await answerOf(stores("documents").getAllKeys());
      return ids as string[];
    });
  }

  /** `touch`: it is opened now, so it is forgotten last. */
  async document(chatId: string, touch = false): Promise<SessionDocument | undefined> {
    const read = async (stores: Stores) => {
      const held = await heldDocument(stores, chatId);
      if (held && touch) stores("documents").put({ ...held, lastOpened: Date.now() });
      return held?.document;
    };
    return touch ? this.#write(["documents"], read) : this.#read(["documents"], read);
  }

  /** For a chat, or for the one that the current draft belongs to. */
  async startup(chatId?: string): Promise<CachedStart> {
    return this.#read(chatStores, async (stores) => {
      const names = ["bootstrap", "drafts", "uiPreferences", "personalBots"];
      const records = names.map((name) => answerOf(stores("metadata").get(name)));
      const [bootstrap, drafts, preferences, personalBots] = await Promise.all(records);
      const entries = isRecord(drafts) ? recordsIn(drafts.entries) : [];
      const current = entries.find((entry) => isRecord(drafts) && entry.key === drafts.currentKey);
      const shown = chatId ?? current?.selected;
      const isUnsettled = entries.some(({ pending, stagedChatId }) => pending || stagedChatId);
      if (!bootstrap || isUnsettled || typeof shown !== "string") return { preferences };
      const held = await heldDocument(stores, shown);
      if (!held) return { preferences };
      const summaries = await readAll<CachedSummary>(stores("summaries"));
      const outbox = await pendingOf(stores, shown);
      const { document } = held;
      return {
        preferences,
        view: { bootstrap, drafts: drafts ?? null, summaries, document, outbox, personalBots },
      };
    });
  }

  /** Up to where the list of chats has been read; "" before its beginning. */
  async indexCursor(): Promise<string> {
    return this.#read(["metadata"], storedCursor);
  }

  /**
   * Gives the chats of the page as they are kept then. Nothing when another window has read on in the
   * meantime: then nothing is taken from the page.
   */
  async mergeIndex({
    from,
    cursor,
    chats,
    removed,
  }: IndexPage): Promise<CachedSummary[] | undefined> {
    return this.#write(chatStores, async (stores) => {
      if ((await storedCursor(stores)) !== from) return undefined;
      const held = new Set(await answerOf(stores("documents").getAllKeys()));
      const merge = async (listed: SessionSummary) => {
        const known: CachedSummary | undefined = await answerOf(stores("summaries").get(listed.id));
        const summary = mergeSummary(known, listed);
        if (summary !== known) stores("summaries").put(summary);
        if (held.has(listed.id)) await mergeIntoDocument(stores, listed);
        return summary;
      };
      const merged: CachedSummary[] = [];
      for (let at = 0; at < chats.length; at += mergeAtOnce) {
        merged.push(...(await Promise.all(chats.slice(at, at + mergeAtOnce).map(merge))));
      }
      for (const chatId of removed) {
        stores("summaries").delete(chatId);
        stores("documents").delete(chatId);
        for (const entry of await pendingOf(stores, chatId)) {
          // Words are given back; a change to what is gone means nothing any more.
          if (entry.kind === "send") stores("outbox").put({ ...entry, failure: 410 });
          else stores("outbox").delete(entry.order);
        }
      }
      const gone = (await removedChats(stores)).filter((id) => !chats.some((one) => one.id === id));
      stores("metadata").put([...gone, ...removed].slice(-maxRemoved), "removed");
      stores("metadata").put(cursor, "cursor");
      return merged;
    });
  }

  /** Lets the list be read from its beginning, unless another window has seen to it already. */
  async resetIndexCursor(expected: string): Promise<boolean> {
    return this.#write(["metadata"], async (stores) => {
      if ((await storedCursor(stores)) !== expected) return false;
      stores("metadata").delete("cursor");
      return true;
    });
  }

  /**
   * Keeps a chat and gives what is kept then: an older state never replaces a newer one.
   * `acknowledged` is the waiting change that the service has answered with it.
   */
  async snapshot(document: SessionDocument, acknowledged?: number): Promise<SessionDocument> {
    return this.#write(chatStores, async (stores) => {
      if (acknowledged === undefined) return putDocument(stores, document);
      const entry: OutboxEntry | undefined = await answerOf(stores("outbox").get(acknowledged));
      stores("outbox").delete(acknowledged);
      // Until now its line had this computer's time, which may be ahead of the service's.
      if (entry?.kind === "create") stores("summaries").delete(document.chat.id);
      return putDocument(stores, document);
    });
  }

  /** The service has begun a chat anew, so that what is older counts no longer. */
  async replace(document: SessionDocument): Promise<void> {
    await this.#write(chatStores, async (stores) => {
      stores("documents").delete(document.chat.id);
      stores("summaries").delete(document.chat.id);
      await putDocument(stores, document);
    });
  }

  /** Fails if something with this key waits already. */
  async enqueue(entry: NewOutboxEntry, document?: SessionDocument): Promise<void> {
    await this.#write(
      chatStores,
      async (stores) => {
        await answerOf(stores("outbox").add(entry));
        if (document) await putDocument(stores, document);
      },
      { strict: true },
    );
  }

  /** What waits, in the order in which it was written. */
  async pending(chatId?: string): Promise<OutboxEntry[]> {
    return this.#read(["outbox"], (stores) =>
      chatId === undefined ? answerOf(stores("outbox").getAll()) : pendingOf(stores, chatId),
    );
  }

  async fail({ order }: OutboxEntry, status: number): Promise<void> {
    await this.#write(["outbox"], async (stores) => {
      const entry: OutboxEntry | undefined = await answerOf(stores("outbox").get(order));
      if (entry) stores("outbox").put({ ...entry, failure: status });
    });
  }

  /** Takes away a change that needs no answer any more. */
  async drop({ order }: OutboxEntry): Promise<void> {
    await this.#write(["outbox"], async (stores) => void stores("outbox").delete(order));
  }

  /** Takes out a message that can't go out; nothing if it may still do so, or is gone. */
  async withdraw(chatId: string, key: string): Promise<WaitingMessage | undefined> {
    return this.#write(["outbox"], async (stores) => {
      const entries = await pendingOf(stores, chatId);
      const message = refusedMessages(entries).find((entry) => entry.key === key);
      if (message) stores("outbox").delete(message.order);
      return message;
    });
  }

  async removeSession(chatId: string): Promise<void> {
    await this.#write([...chatStores, "attachments"], async (stores) => {
      stores("summaries").delete(chatId);
      stores("documents").delete(chatId);
      stores("metadata").put(
        [...(await removedChats(stores)), chatId].slice(-maxRemoved),
        "removed",
      );
      for (const name of ["outbox", "attachments"] as const) {
        const keys = await answerOf(stores(name).index("chat").getAllKeys(chatId));
        for (const key of keys) stores(name).delete(key);
      }
    });
  }

  async stageAttachment(attachment: StagedAttachment): Promise<void> {
    await this.#write(
      ["attachments"],
      async (stores) => void stores("attachments").put(attachment),
      { strict: true },
    );
  }

  async stagedAttachment(id: string): Promise<StagedAttachment | undefined> {
    return this.#read(["attachments"], (stores) => answerOf(stores("attachments").get(id)));
  }

  async stagedAttachments(chatId: string): Promise<StagedAttachment[]> {
    return this.#read(["attachments"], (stores) =>
      answerOf(stores("attachments").index("chat").getAll(chatId)),
    );
  }

  async removeStagedAttachment(id: string): Promise<void> {
    await this.#write(["attachments"], async (stores) => void stores("attachments").delete(id));
  }

  #read<Result>(
    names: readonly StoreName[],
    work: (stores: Stores) => Promise<Result>,
  ): Promise<Result> {
    return this.#transact(work, { stores: names });
  }

  #write<Result>(
    names: readonly StoreName[],
    work: (stores: Stores) => Promise<Result>,
    options: { strict?: boolean } = {},
  ): Promise<Result> {
    return this.#transact(work, { stores: names, writes: true, ...options });
  }

  #transact<Result>(
    work: (stores: Stores) => Promise<Result>,
    options: Omit<TransactionWork<Result>, "work">,
  ): Promise<Result> {
    return transact(this.#database, {
      ...options,
      work: (transaction) => work((name) => transaction.objectStore(name)),
    });
  }
}

/** Those of a chat's messages that can't go out: refused themselves, or their chat was. */
export function refusedMessages(
  entries: readonly OutboxEntry[],
): (WaitingMessage & { order: number })[] {
  const refusedChats = new Set(
    entries.flatMap(({ kind, chatId, failure }) => (kind === "create" && failure ? chatId : [])),
  );
  return entries.filter(
    (entry): entry is WaitingMessage & { order: number } =>
      entry.kind === "send" && (Boolean(entry.failure) || refusedChats.has(entry.chatId)),
  );
}

type StoreName = (typeof chatStores)[number] | "attachments";
type Stores = (name: StoreName) => IDBObjectStore;

/** What an earlier version has made stays as it is. */
function createStores(database: IDBDatabase): void {
  const create = (name: StoreName, options?: IDBObjectStoreParameters) =>
    database.objectStoreNames.contains(name)
      ? undefined
      : database.createObjectStore(name, options);
  create("summaries", { keyPath: "id" });
  create("documents", { keyPath: "id" })?.createIndex("recent", "lastOpened");
  const outbox = create("outbox", { keyPath: "order", autoIncrement: true });
  outbox?.createIndex("key", "key", { unique: true });
  outbox?.createIndex("chat", "chatId");
  create("metadata");
  create("attachments", { keyPath: "id" })?.createIndex("chat", "chatId");
}

async function readAll<Value>(store: IDBObjectStore, atOnce = readAtOnce): Promise<Value[]> {
  const all: Value[] = [];
  let after: IDBKeyRange | undefined;
  for (;;) {
    const [values, keys] = await Promise.all([
      answerOf<Value[]>(store.getAll(after, atOnce)),
      answerOf(store.getAllKeys(after, atOnce)),
    ]);
    all.push(...values);
    if (keys.length < atOnce) return all;
    after = IDBKeyRange.lowerBound(keys.at(-1), true);
  }
}

const heldDocument = (stores: Stores, chatId: string): Promise<HeldDocument | undefined> =>
  answerOf(stores("documents").get(chatId));

const pendingOf = (stores: Stores, chatId: string): Promise<OutboxEntry[]> =>
  answerOf(stores("outbox").index("chat").getAll(chatId));

async function storedCursor(stores: Stores): Promise<string> {
  return ((await answerOf(stores("metadata").get("cursor"))) as string | undefined) ?? "";
}

async function removedChats(stores: Stores): Promise<string[]> {
  return (await answerOf(stores("metadata").get("removed"))) ?? [];
}

async function mergeIntoDocument(stores: Stores, listed: SessionSummary): Promise<void> {
  const held = await heldDocument(stores, listed.id);
  if (!held) return;
  const chat = mergeHeldChat(held.document, listed);
  if (chat === held.document.chat) return;
  stores("documents").put({ ...held, document: { ...held.document, chat } });
}

async function putDocument(stores: Stores, given: SessionDocument): Promise<SessionDocument> {
  const { id } = given.chat;
  const held = await heldDocument(stores, id);
  if (held && held.document.seq > given.seq) return held.document;
  // A late answer, or another window's memory, must not bring back what was deleted.
  if (!held && (await removedChats(stores)).includes(id)) return given;
  const known: CachedSummary | undefined = await answerOf(stores("summaries").get(id));
  const document = { ...given, chat: withKnownTitle(given, known) };
  stores("documents").put({ id, document, lastOpened: held?.lastOpened ?? Date.now() });
  if (!known || known.updatedAt <= document.chat.updatedAt) {
    stores("summaries").put(summaryOf(document));
  }
  if (!held) await forgetOldest(stores, id);
  return document;
}

/** The first turn of a chat may begin before the service has told its name. */
function withKnownTitle({ chat, turns }: SessionDocument, known?: SessionSummary): SessionSummary {
  const isBeginning = chat.title === untitled && turns.length <= 1 && isChatActive(chat);
  return known && known.title !== untitled && isBeginning ? { ...chat, title: known.title } : chat;
}

/** A chat's line of the list, with when its last turn moved. */
export function summaryOf({ chat, turns }: SessionDocument): CachedSummary {
  const lastTurnActivityAt = turnActivityTime(turns.at(-1));
  return lastTurnActivityAt ? { ...chat, lastTurnActivityAt } : chat;
}

/** What waits to be sent needs its chat, so that one stays. */
async function forgetOldest(stores: Stores, newest: string): Promise<void> {
  const documents = stores("documents");
  if ((await answerOf(documents.count())) <= maxDocuments) return;
  const byAge = await answerOf(documents.index("recent").getAllKeys());
  for (const id of byAge) {
    if (id === newest || (await answerOf(stores("outbox").index("chat").count(id)))) continue;
    documents.delete(id);
    return;
  }
}
