import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { ChatFields } from "../records/chat-overlay.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";

const selectionKeys: readonly string[] = [
  "agent",
  "model",
  "effort",
  "executionMode",
  "customAgent",
];
const marks: readonly string[] = ["turnFeedback", "turnBookmark", "turnReaction", "turnPin"];

const isSelection = (changes: ChatChanges) =>
  Object.keys(changes).some((key) => selectionKeys.includes(key));

interface ChatWritesOptions {
  stored: StoredSettings;
  /** Resolves with the chat as it is then, or with nothing when events have told it already. */
  update: (chatId: string, changes: ChatChanges) => Promise<ChatSummary | undefined>;
  isSameAccount: () => () => boolean;
  /** The values that hold now, as far as the change named them. */
  confirmed: (chatId: string, values: Partial<ChatSummary>) => void;
  /** What the chat is to be shown with has changed. */
  refresh: (chatId: string) => void;
}

/** What was changed in chats and is still to be written: for each chat one after the other. */
export class ChatWrites {
  readonly #options: ChatWritesOptions;
  readonly #waiting = new Map<string, readonly ChatChanges[]>();
  readonly #newest = new Map<string, Promise<void>>();
  /** Whether agent and model of a chat are what the page shows; it is remembered for the next page. */
  readonly #unconfirmed = new Map<string, boolean>();

  constructor(options: ChatWritesOptions) {
    this.#options = options;
  }

  /** The chat's fields, as they will be. */
  fields(chatId: string): Partial<ChatFields> | undefined {
    const waiting = this.#waiting.get(chatId);
    if (!waiting) return undefined;
    const { customAgent, ...fields } = Object.assign({}, ...waiting) as ChatChanges;
    for (const mark of marks) delete fields[mark as keyof typeof fields];
    return {
      ...fields,
      ...(customAgent !== undefined && { customAgent: customAgent || undefined }),
    };
  }

  /** Shown at once. Rejects when it can't be written, and is then shown no more. */
  async write(chatId: string, changes: ChatChanges): Promise<void> {
    const { isSameAccount, refresh } = this.#options;
    const isStillSame = isSameAccount();
    this.#waiting.set(chatId, [...(this.#waiting.get(chatId) ?? []), changes]);
    refresh(chatId);

    const earlier = this.#newest.get(chatId);
    const writing = (async () => {
      await earlier?.catch(() => undefined);
      try {
        const isNeeded = !earlier || !this.#isOvertaken(chatId, changes);
        if (isStillSame() && isNeeded) await this.#send(chatId, changes);
      } finally {
        if (isStillSame()) this.#end(chatId, changes);
      }
    })();
    this.#newest.set(chatId, writing);
    return writing;
  }

  /** Resolves when nothing is to be written for the chat any more; rejects as soon as a write fails. */
  async settled(chatId: string): Promise<void> {
    // A page that has closed forgets none of them.
    const isStillSame = this.#options.isSameAccount();
    while (isStillSame() && this.#newest.has(chatId)) await this.#newest.get(chatId);
  }

  /** Agent or model of the chat may not be what the page shows. */
  isUnconfirmed(chatId: string): boolean {
    const isChanging = this.#waiting.get(chatId)?.some(isSelection) ?? false;
    return isChanging || this.#hasFailed(chatId);
  }

  forgetAccount(): void {
    this.#waiting.clear();
    this.#newest.clear();
    this.#unconfirmed.clear();
  }

  async #send(chatId: string, changes: ChatChanges): Promise<void> {
    const { update, confirmed } = this.#options;
    try {
      const summary = await update(chatId, changes);
      const names = Object.keys(changes).filter((name) => !marks.includes(name));
      const values = names.map((name) => [name, summary?.[name as keyof ChatSummary]]);
      if (summary) confirmed(chatId, Object.fromEntries(values));
      if (changes.agent && changes.model) this.#setUnconfirmed(chatId, false);
    } catch (error) {
      if (isSelection(changes)) this.#setUnconfirmed(chatId, true);
      throw error;
    }
  }

  #hasFailed(chatId: string): boolean {
    const { stored } = this.#options;
    return this.#unconfirmed.get(chatId) ?? stored.read(unconfirmedKey(chatId)) === true;
  }

  #setUnconfirmed(chatId: string, isUnconfirmed: boolean): void {
    if (this.#hasFailed(chatId) === isUnconfirmed) return;
    this.#unconfirmed.set(chatId, isUnconfirmed);
    this.#options.stored.save(unconfirmedKey(chatId), isUnconfirmed);
  }

  /** The user has chosen something else since: of several choices in a row only the last is written. */
  #isOvertaken(chatId: string, changes: ChatChanges): boolean {
    const waiting = this.#waiting.get(chatId) ?? [];
    const later = waiting.slice(waiting.indexOf(changes) + 1);
    return Object.keys(changes).every(
      (key) => selectionKeys.includes(key) && later.some((change) => key in change),
    );
  }

  #end(chatId: string, changes: ChatChanges): void {
    const left = (this.#waiting.get(chatId) ?? []).filter((other) => other !== changes);
    this.#waiting.set(chatId, left);
    if (left.length === 0) {
      this.#waiting.delete(chatId);
      this.#newest.delete(chatId);
    }
    this.#options.refresh(chatId);
  }
}

const unconfirmedKey = (chatId: string) => `selection-unconfirmed:${chatId}`;
