import type { ChatModule } from "@zundra/protocol/records/choices";
import type { DraftEntry } from "@zundra/protocol/records/drafts";
import { draftKey, hasContent, separateDraftKey } from "../drafts/draft-keys.ts";
import { type ComposerSession, entryOf, sessionKey } from "./composer-session.ts";

/** All composers of the page, each under the key of its draft. */
export class ComposerSessions {
  readonly #sessions = new Map<string, ComposerSession>();
  readonly #entries = new Map<ComposerSession, DraftEntry>();
  readonly #last = new Map<ChatModule, ComposerSession>();

  get(key: string): ComposerSession | undefined {
    return this.#sessions.get(key);
  }

  all(): ComposerSession[] {
    return [...this.#sessions.values()];
  }

  /** The composer that a module showed last. */
  lastOf(module: ChatModule): ComposerSession | undefined {
    return this.#last.get(module);
  }

  /** The session has changed, or is new: it stands under its key, and what stood there makes room. */
  put(session: ComposerSession, isShown = true): void {
    const key = sessionKey(session);
    const other = this.#sessions.get(key);
    if (other !== session) {
      this.delete(session);
      if (other && hasContent(other)) this.#move(other, roomKey(other));
      else if (other) this.delete(other);
      this.#sessions.set(key, session);
    }
    this.#entries.delete(session);
    if (isShown) this.#last.set(session.module, session);
  }

  /** A saved draft comes back: where something was written since, it stands beside that. */
  add(session: ComposerSession, isShown: boolean): void {
    const other = this.#sessions.get(sessionKey(session));
    if (other && hasContent(other)) session.storageKey = roomKey(session);
    this.put(session, isShown);
  }

  delete(session: ComposerSession): void {
    for (const [key, other] of this.#sessions) if (other === session) this.#sessions.delete(key);
    this.#entries.delete(session);
    for (const [module, last] of this.#last) if (last === session) this.#last.delete(module);
  }

  /** What there is to save: the current one also when it is empty. */
  drafts(current: ComposerSession): DraftEntry[] {
    const written = this.all().filter((session) => session === current || hasContent(session));
    return written.map((session) => {
      const known = this.#entries.get(session);
      if (known) return known;
      const entry = entryOf(session);
      this.#entries.set(session, entry);
      return entry;
    });
  }

  clear(): void {
    this.#sessions.clear();
    this.#entries.clear();
    this.#last.clear();
  }

  #move(session: ComposerSession, storageKey: string): void {
    this.delete(session);
    session.storageKey = storageKey;
    this.#sessions.set(storageKey, session);
  }
}

/** A chat's second draft is kept as one that was found again. */
function roomKey(session: ComposerSession): string {
  if (session.selected === null) return separateDraftKey(session.module);
  return `${draftKey(session)}:recovered-${crypto.randomUUID()}`;
}
