import type { Translate } from "@zundra/localization/strings";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { ComposerSession } from "./composer-session.ts";
import { newChatOptions } from "./new-chat-options.ts";

interface StagedChatsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  change: (session: ComposerSession, changes: Partial<ComposerSession>) => void;
}

/** Chats that hold the attachments of a new one until its first message. No list shows them. */
export class StagedChats {
  readonly #options: StagedChatsOptions;
  readonly #making = new Map<ComposerSession, Promise<string>>();
  /** For how many attachments and messages on their way they are needed. */
  readonly #users = new Map<ComposerSession, number>();

  constructor(options: StagedChatsOptions) {
    this.#options = options;
  }

  /** The chat that holds the attachments; a new one gets a chat for them. */
  async ensure(session: ComposerSession): Promise<string> {
    const known = session.selected ?? session.stagedChatId;
    if (known !== null) return known;
    const making = this.#making.get(session) ?? this.#make(session);
    this.#making.set(session, making);
    return making;
  }

  /** Gives the chat to `attach`, and deletes it afterwards if nothing has come into it. */
  async use<Result>(
    session: ComposerSession,
    attach: (chatId: string) => Promise<Result>,
  ): Promise<Result> {
    const isSameAccount = this.#options.state.noteAccount();
    const release = this.hold(session);
    try {
      return await attach(await this.ensure(session));
    } finally {
      release();
      if (isSameAccount()) this.discardEmpty(session);
    }
  }

  /** Keeps the chat, if there is one, until the returned function is called. */
  hold(session: ComposerSession): () => void {
    this.#users.set(session, (this.#users.get(session) ?? 0) + 1);
    return () => {
      const others = (this.#users.get(session) ?? 1) - 1;
      this.#users.set(session, others);
      if (others === 0) this.#users.delete(session);
    };
  }

  discardEmpty(session: ComposerSession): void {
    const { selected, stagedChatId, attachments } = session;
    const isUsed = attachments.length > 0 || this.#users.has(session);
    if (selected !== null || stagedChatId === null || isUsed) return;
    this.#options.change(session, { stagedChatId: null });
    const { api } = this.#options;
    api?.chats?.delete?.(stagedChatId, { onlyEmptyDraft: true }).catch(() => undefined);
  }

  async #make(session: ComposerSession): Promise<string> {
    const { api, state, translate, change } = this.#options;
    const isSameAccount = state.noteAccount();
    try {
      const create = api?.chats?.create;
      if (!create) throw new Error(translate("common.previewOnly"));
      const { id } = await create(newChatOptions(session, state.getSnapshot().projects));
      if (isSameAccount()) change(session, { stagedChatId: id });
      return id;
    } finally {
      this.#making.delete(session);
    }
  }
}
