import type { Translate } from "@zundra/localization/strings";
import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { Composer } from "../composer/composer.ts";
import { hasContent } from "../drafts/draft-keys.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

interface ChatRemovalOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  records: Records;
  composer: Composer;
  chatList: ChatList;
  newChat: () => void;
  selectChat: (chatId: string) => Promise<void>;
}

/** Deletes, empties and archives chats. The page is done with them at once, and brings back what had to stay. */
export class ChatRemoval {
  readonly #options: ChatRemovalOptions;

  constructor(options: ChatRemovalOptions) {
    this.#options = options;
  }

  /** Rejects when it fails; with `fromDialog`, whoever asked tells the user. */
  readonly deleteChat = async (chatId: string, { fromDialog = false } = {}): Promise<void> => {
    const { api, state, translate, notices, records, composer, chatList } = this.#options;
    if (!api) notices.setNotice(translate("common.previewOnly"));
    if (!api?.chats?.delete || chatList.isDeleting(chatId) || this.#isActive(chatId)) return;
    const isSameAccount = state.noteAccount();
    const bringBack = chatList.hide(chatId);
    const reopen = this.#leave(chatId);
    try {
      await chatList.written(chatId).catch(() => undefined);
      if (!(await api.chats.delete(chatId))) throw new Error(notDeleted);
      if (!isSameAccount()) return;
      records.forget(chatId);
      chatList.chatDeleted(chatId);
      composer.forgetChat(chatId);
    } catch (error) {
      if (!isSameAccount()) return;
      // It was deleted all the same: the answer got lost.
      if (!chatList.isDeleting(chatId)) {
        composer.forgetChat(chatId);
        return;
      }
      bringBack();
      reopen();
      if (!fromDialog) notices.notifyError(error);
      throw error;
    }
  };

  /** Rejects when it fails. */
  readonly toggleArchive = async (chatId: string): Promise<void> => {
    const { state, chatList } = this.#options;
    const row = state.getSnapshot().chats.find(({ id }) => id === chatId);
    if (!row || isChatActive(row)) return;
    const archived = !row.archived;
    const reopen = archived ? this.#leave(chatId) : undefined;
    try {
      const changes = { archived, ...(archived && { unread: false }) };
      await chatList.updateChatMetadata(chatId, changes);
    } catch (error) {
      reopen?.();
      throw error;
    }
  };

  /** Shows the chat without its messages; the returned function brings them back. What is being written stays. */
  readonly clearChatOptimistic = (chatId: string): (() => void) => {
    const { state, records, chatList } = this.#options;
    const row = state.getSnapshot().chats.find(({ id }) => id === chatId);
    if (!row) return () => undefined;
    const chat = { ...row, turnCount: 0, unread: false };
    chatList.receive(chat);
    records.chatUpdated({ type: "chat-updated", chatId, chat });
    return () => {
      chatList.receive(row);
      records.missed(chatId);
    };
  };

  #isActive(chatId: string): boolean {
    const { chats } = this.#options.state.getSnapshot();
    return chats.some((chat) => chat.id === chatId && isChatActive(chat));
  }

  /** Goes on to a new chat if this one is open; the returned function returns if nobody began anything. */
  #leave(chatId: string): () => void {
    const { state, composer, newChat, selectChat } = this.#options;
    if (state.getSnapshot().selected !== chatId) return () => undefined;
    newChat();
    const { session } = composer;
    return () => {
      const isUntouched = composer.isCurrent({ session }) && session.selected === null;
      if (isUntouched && !hasContent(session)) void selectChat(chatId);
    };
  }
}

const notDeleted = "This conversation could not be deleted. Please try again.";
