import { indexPage, type SessionSummary, sessionSummary } from "@zundra/protocol/session";
import { Steps } from "../../workspace/store/steps.ts";
import type { WorkspaceCache } from "../cache/workspace-cache.ts";
import { WorkspaceHttpError } from "./http-errors.ts";
import type { ServiceRequests } from "./service-requests.ts";
import type { SessionChanges } from "./session-changes.ts";

/**
 * Which program reads the list: the bundler names each file after its content. What an older one couldn't
 * read, or not quite, is read anew by the next.
 */
const reader = import.meta.url;
const readerName = "indexReader";

const retryDelay = (failures: number) => Math.min(30_000, 1000 * 2 ** Math.min(failures, 5));

interface Parts {
  cache: Promise<WorkspaceCache>;
  requests: ServiceRequests;
  changes: SessionChanges;
  /** The service has deleted this chat. */
  forget: (chatId: string) => void;
}

/** Keeps the cached list of chats as the service has it. */
export class SessionIndex {
  readonly #parts: Parts;
  /** The look that was begun last, and the one that comes after it. */
  #looking: Promise<void> | undefined;
  #next: Promise<void> | undefined;
  #failures = 0;
  /** What is kept of the list was read by this version of the program. */
  #isOwnReading = false;
  #retry: ReturnType<typeof setTimeout> | undefined;
  /** How far the listeners know the list. Other windows read on in the same cache. */
  #toldCursor: string | undefined;

  constructor(parts: Parts) {
    this.#parts = parts;
    parts.requests.signal.addEventListener("abort", () => this.stopRetrying());
  }

  /** Whoever asks during a look gets the next one, and waits for no more, however much changes. */
  readonly refreshIndex = (): Promise<void> => {
    this.#next ??= this.#lookAfter(this.#looking);
    return this.#next;
  };

  stopRetrying(): void {
    clearTimeout(this.#retry);
    this.#retry = undefined;
  }

  async #lookAfter(before: Promise<void> | undefined): Promise<void> {
    await before?.catch(() => undefined);
    this.#looking = this.#next;
    this.#next = undefined;
    const { requests, changes } = this.#parts;
    if (requests.signal.aborted) return;
    this.stopRetrying();
    try {
      const cache = await this.#parts.cache;
      const reset = { isDone: false };
      const isFirst = (await cache.indexCursor()) === "";
      while (await this.#readPage(cache, reset));
      if (!this.#isOwnReading) await this.#makeOwn(cache, isFirst);
      this.#failures = 0;
      changes.recover("index");
    } catch (error) {
      if (!requests.signal.aborted) this.#fail(error);
      throw error;
    }
  }

  /** What is gone has been heard by now: the list doesn't tell it again from its beginning. */
  async #makeOwn(cache: WorkspaceCache, isFirst: boolean): Promise<void> {
    if ((await cache.metadata(readerName)) !== reader) {
      if (!isFirst && (await cache.resetIndexCursor(await cache.indexCursor()))) {
        while (await this.#readPage(cache, { isDone: true }));
      }
      await cache.putMetadata(readerName, reader);
    }
    this.#isOwnReading = true;
  }

  /** Whether there is more to read. */
  async #readPage(cache: WorkspaceCache, reset: { isDone: boolean }): Promise<boolean> {
    const { requests, changes } = this.#parts;
    const from = await cache.indexCursor();
    let answer: unknown;
    try {
      answer = await requests.request(`/v1/sessions?cursor=${encodeURIComponent(from)}`);
    } catch (error) {
      if (!isOutdatedCursor(error) || from === "" || reset.isDone) throw error;
      reset.isDone = true;
      await cache.resetIndexCursor(from);
      return true;
    }
    const { chats: listed, removed, cursor, more } = indexPage.parse(answer);
    if (more && cursor === from) throw new Error("Workspace index cursor did not advance");
    const chats = await checked(listed);
    requests.signal.throwIfAborted();
    const merged = await cache.mergeIndex({ from, cursor, chats, removed });
    if (!merged) return true;
    // Where another window has read on, more is other than what stands on this page.
    const changed = from === this.#toldCursor ? merged : undefined;
    const isNews = chats.length > 0 || removed.length > 0 || from !== (this.#toldCursor ?? from);
    this.#toldCursor = cursor;
    for (const chatId of removed) this.#parts.forget(chatId);
    if (removed.length > 0) await this.#tellRefused(cache, removed);
    if (isNews) changes.emit({ type: "index", removed, ...(changed && { changed }) });
    return more;
  }

  /** Messages that still waited for a chat that is gone. */
  async #tellRefused(cache: WorkspaceCache, removed: readonly string[]): Promise<void> {
    const waiting = new Set((await cache.pending()).map(({ chatId }) => chatId));
    for (const chatId of removed) {
      if (waiting.has(chatId)) this.#parts.changes.emit({ type: "refused", chatId });
    }
  }

  async #tryAgain(): Promise<void> {
    if (this.#parts.requests.isOnline) await this.refreshIndex().catch(() => {});
  }

  #fail(error: unknown): void {
    const { requests, changes } = this.#parts;
    changes.report("index", error);
    if (!requests.isOnline) return;
    const delay = retryDelay(this.#failures);
    this.#failures += 1;
    this.#retry = setTimeout(() => void this.#tryAgain(), delay);
  }
}

/** The page goes on meanwhile: it has just unpacked the answer. */
async function checked(listed: readonly unknown[]): Promise<SessionSummary[]> {
  const chats: SessionSummary[] = [];
  const steps = new Steps();
  await steps.next();
  for (const chat of listed) {
    if (steps.isOver) await steps.next();
    // One that can't be read keeps the line that it has.
    const { success, data } = sessionSummary.safeParse(chat);
    if (success) chats.push(data);
  }
  return chats;
}

const isOutdatedCursor = (error: unknown) =>
  error instanceof WorkspaceHttpError && error.status === 400 && error.code === "invalid_cursor";
