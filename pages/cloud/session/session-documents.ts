import { isChatActive } from "@zundra/protocol/chat-list";
import type { SessionDocument, SessionEvent } from "@zundra/protocol/session";
import { forUser } from "@zundra/protocol/user-error";
import { summaryOf, type WorkspaceCache } from "../cache/workspace-cache.ts";
import type { CachedSummary } from "../cache/cached-summary.ts";
import { readDocument, sessionPath } from "./acknowledgement.ts";
import type { ServiceRequests } from "./service-requests.ts";
import type { SessionChanges } from "./session-changes.ts";

/** So many chats stay in memory, and are followed, besides those at work. */
const maxHeld = 20;
/** Chats that stream are kept at most this often. */
const persistPause = 380;

interface Parts {
  cache: Promise<WorkspaceCache>;
  requests: ServiceRequests;
  changes: SessionChanges;
  /** Has the service tell what happens in a chat. */
  watch: (chatId: string) => Promise<void>;
  unwatch: (chatId: string) => void;
  isWatched: (chatId: string) => boolean;
  /** The service has told something that must also come with the stream. */
  expectNews: () => void;
}

/**
 * The chats of the account: the newest that is known of each. Those in memory are ahead of the
 * cache by a moment; nowhere does an older state replace a newer one.
 */
export class SessionDocuments {
  readonly #parts: Parts;
  /** The one that was opened last comes last. */
  readonly #live = new Map<string, SessionDocument>();
  /** The page shows this chat, which stays in memory therefore. */
  shown: string | null = null;
  readonly #persisting = new Map<string, ReturnType<typeof setTimeout>>();

  constructor(parts: Parts) {
    this.#parts = parts;
    parts.requests.signal.addEventListener("abort", () => {
      for (const timer of this.#persisting.values()) clearTimeout(timer);
      this.#persisting.clear();
      this.#live.clear();
    });
  }

  /** From memory, cache or service, in this order; its events are followed from now on. */
  async get(chatId: string): Promise<SessionDocument> {
    const { cache, requests, watch } = this.#parts;
    requests.signal.throwIfAborted();
    const held = this.#live.get(chatId) ?? (await (await cache).document(chatId, true));
    const document = this.keep(held ?? (await this.refreshDocument(chatId)));
    this.#live.delete(chatId);
    this.#live.set(chatId, document);
    this.#letGoOfOldest();
    // If it fails, the next connection sees to it.
    watch(chatId).catch(() => {});
    return document;
  }

  /** What the service has now; without a network what is known here. */
  async inspect(chatId: string): Promise<SessionDocument> {
    const { requests, changes, isWatched } = this.#parts;
    if (!requests.isOnline) {
      const held = await this.held(chatId);
      if (held) return held;
      throw forUser("This conversation is not cached on this device.");
    }
    const document = this.#newest(await this.#fetch(chatId));
    if (isWatched(chatId)) {
      this.keep(document);
      changes.emit({ type: "document", document });
    }
    return document;
  }

  async refreshDocument(chatId: string): Promise<SessionDocument> {
    return this.keep(await this.#fetch(chatId));
  }

  /** Takes the service's word for a chat, although it knows less of it than was held here. */
  async replace(document: SessionDocument): Promise<void> {
    this.evictLive(document.chat.id);
    await (await this.#parts.cache).replace(document).catch(() => {});
    this.#parts.changes.emit({ type: "document", document: this.keep(document) });
  }

  async summaries(): Promise<CachedSummary[]> {
    const summaries = await (await this.#parts.cache).summaries();
    return summaries.map((summary) => {
      const live = this.#live.get(summary.id);
      if (!live || live.chat.updatedAt < summary.updatedAt) return summary;
      const { lastTurnActivityAt: _old, ...fields } = summary;
      const { lastTurnActivityAt } = summaryOf(live);
      return lastTurnActivityAt ? { ...fields, lastTurnActivityAt } : fields;
    });
  }

  #letGoOfOldest(): void {
    let excess = this.#live.size - maxHeld;
    for (const [chatId, { chat }] of this.#live) {
      if (excess <= 0) return;
      if (chatId === this.shown || isChatActive(chat)) continue;
      excess -= 1;
      if (this.#persisting.has(chatId)) void this.#persist(chatId);
      this.#parts.unwatch(chatId);
      this.evictLive(chatId);
      this.#parts.changes.emit({ type: "left", chatId });
    }
  }

  /** Forgets a chat in memory; the cache keeps it. */
  evictLive(chatId: string): void {
    this.#live.delete(chatId);
    this.#cancelPersist(chatId);
  }

  /** Binds a chat to a project, here alone. */
  async adoptProject(
    chatId: string,
    project: { id: string; cwd: string; createdAt: string },
  ): Promise<void> {
    const held = await this.held(chatId);
    if (!held) return;
    const { updatedAt } = held.chat;
    await this.accept({
      ...held,
      chat: {
        ...held.chat,
        scope: "folder",
        module: "code",
        storageMode: "cloud",
        projectId: project.id,
        cwd: project.cwd,
        updatedAt: updatedAt > project.createdAt ? updatedAt : project.createdAt,
      },
    });
  }

  /** What is known here, without asking anybody. */
  async held(chatId: string): Promise<SessionDocument | undefined> {
    const live = this.#live.get(chatId);
    if (live) return live;
    const cached = await (await this.#parts.cache).document(chatId);
    return cached && this.keep(cached);
  }

  live(chatId: string): SessionDocument | undefined {
    return this.#live.get(chatId);
  }

  /** Holds a chat in memory, and gives the newest state of it. */
  keep(document: SessionDocument): SessionDocument {
    const newest = this.#newest(document);
    if (!this.#parts.requests.signal.aborted) this.#live.set(newest.chat.id, newest);
    return newest;
  }

  /**
   * Takes what the service has answered, and tells the listeners. `acknowledged` is the waiting
   * change that it was the answer to.
   */
  async accept(given: SessionDocument, acknowledged?: number): Promise<SessionDocument> {
    const { changes, expectNews, isWatched } = this.#parts;
    const { id } = given.chat;
    const isAhead = isWatched(id) && given.seq > (this.#live.get(id)?.seq ?? given.seq);
    if (isAhead) expectNews();
    const document = this.keep(await this.#store(given, acknowledged));
    changes.emit({ type: "document", document });
    return document;
  }

  /** Takes the next state of a chat out of the stream. */
  advance(document: SessionDocument, event: SessionEvent): void {
    const { id } = document.chat;
    this.#live.set(id, document);
    this.#parts.changes.emit({ type: "document", document, event });
    if (isMilestone(event)) {
      this.#cancelPersist(id);
      void this.#persist(id);
    } else if (!this.#persisting.has(id)) {
      const timer = setTimeout(() => {
        this.#persisting.delete(id);
        void this.#persist(id);
      }, persistPause);
      this.#persisting.set(id, timer);
    }
  }

  async #fetch(chatId: string): Promise<SessionDocument> {
    const answer = await this.#parts.requests.request(sessionPath(chatId));
    return this.#store(readDocument(answer, chatId));
  }

  /** A full disk costs what is kept for later, not what the user sees now. */
  async #store(document: SessionDocument, acknowledged?: number): Promise<SessionDocument> {
    const cache = await this.#parts.cache;
    try {
      return await cache.snapshot(document, acknowledged);
    } catch (error) {
      if (acknowledged !== undefined) throw error;
      return document;
    }
  }

  #newest(document: SessionDocument): SessionDocument {
    const live = this.#live.get(document.chat.id);
    return live && live.seq > document.seq ? live : document;
  }

  #cancelPersist(chatId: string): void {
    clearTimeout(this.#persisting.get(chatId));
    this.#persisting.delete(chatId);
  }

  /** What fails here comes with the next event, or from the service. */
  async #persist(chatId: string): Promise<void> {
    const document = this.#live.get(chatId);
    if (!document) return;
    await this.#parts.cache.then((cache) => cache.snapshot(document)).catch(() => {});
  }
}

/** What must not be lost when the page ends in the next moment. */
const isMilestone = (event: SessionEvent) =>
  event.kind === "turn.updated"
    ? ["completed", "failed", "interrupted"].includes(event.turn.status)
    : event.kind === "request.opened" || event.kind === "session.updated";
