import type { Translate } from "@zundra/localization/strings";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { ComposerCapture, ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import { newChatOptions } from "../composer/new-chat-options.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

interface ChatMakerOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  records: Records;
  composer: Composer;
}

/** Makes the chat of a new message. */
export class ChatMaker {
  readonly #options: ChatMakerOptions;

  constructor(options: ChatMakerOptions) {
    this.#options = options;
  }

  /**
   * Gives the id of the message's chat; a new message gets one, which then belongs to its composer.
   * `beforeShown` is called before anybody sees the new chat. Rejects when it can't be made.
   */
  async ensure(
    { session }: Pick<ComposerCapture, "session">,
    beforeShown?: (chatId: string) => void,
    { isForMessage = false } = {},
  ): Promise<string> {
    if (session.selected !== null) return session.selected;
    const { state, records, composer } = this.#options;
    const isSameAccount = state.noteAccount();
    const askedAt = records.revision;
    const chat = await this.#make(session, isForMessage);
    if (!isSameAccount()) throw new Error("Workspace changed before send.");

    const { id, module = session.module, projectId = null } = chat;
    records.receive(chat, askedAt);
    beforeShown?.(id);
    const canvas = {
      canvasItem: session.canvasItem && { chatId: id, ...session.canvasItem },
      canvasTabs: session.canvasTabs.map((tab) => ({ chatId: id, ...tab })),
    };
    composer.change(session, { selected: id, stagedChatId: null, module, projectId, ...canvas });
    return id;
  }

  async #make(session: ComposerSession, isForMessage: boolean): Promise<ChatRecord> {
    const { api, state, translate } = this.#options;
    const options = newChatOptions(session, state.getSnapshot().projects);
    const { stagedChatId } = session;
    if (stagedChatId !== null) {
      const { module: _module, projectId: _projectId, cwd, ...settings } = options;
      const changes = { ...settings, ...(cwd && { cwd }) };
      // Its attachments count more than its settings.
      await api?.chats?.update?.(stagedChatId, changes).catch(() => undefined);
      const answer = await api?.chats?.get?.(stagedChatId);
      if (answer) return answer.chat;
    }
    // The cloud makes the chat together with its first turn.
    const deferUntilSend = isForMessage && api?.cloudDevices !== undefined;
    const chat = await api?.chats?.create?.({
      ...options,
      ...(deferUntilSend && { deferUntilSend }),
    });
    if (!chat) throw new Error(translate("common.previewOnly"));
    return chat;
  }
}
