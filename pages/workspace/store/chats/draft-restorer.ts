import type { Translate } from "@zundra/localization/strings";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import { hasContent } from "../drafts/draft-keys.ts";
import { hasArrived } from "../has-arrived.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

interface DraftRestorerOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice">;
  records: Records;
  composer: Composer;
  chatList: Pick<ChatList, "isThere">;
  selectChat: (chatId: string, options?: { preserveComposer?: boolean }) => Promise<void>;
}

/** Brings saved drafts back into the composer. */
export class DraftRestorer {
  readonly #options: DraftRestorerOptions;

  constructor(options: DraftRestorerOptions) {
    this.#options = options;
  }

  /**
   * Shows a saved draft. A message that may have arrived is asked for first. With `onlyWhenEmpty` nobody has
   * asked for it: it leaves the composer alone once the user has begun something, and tells of no failure.
   */
  readonly restoreDraft = async (key: string, onlyWhenEmpty = false): Promise<void> => {
    const { state, composer, chatList } = this.#options;
    const isSameAccount = state.noteAccount();
    const session = composer.savedSession(key) ?? (await this.#readAgain(key));
    if (!session || !isSameAccount()) return;
    const { session: shown } = composer;
    const isFree = () => composer.isCurrent({ session: shown }) && composer.isUntouched;
    const { clientMessageId, submissionChatId } = session;
    const chatId = submissionChatId ?? session.selected;
    // It may have been deleted while the page was closed, and nobody knows of its messages any more.
    const isThere = chatId === null || (await chatList.isThere(chatId).catch(() => true));
    if (!isSameAccount() || (onlyWhenEmpty && shown !== session && !isFree())) return;
    if (!isThere) composer.release(session);
    else if (clientMessageId && submissionChatId) {
      const isUnsent = await this.#isUnsent(session, !onlyWhenEmpty);
      if (!isSameAccount() || isUnsent === undefined) return;
      if (!isUnsent) {
        composer.forget(session);
        if (isFree()) await this.#options.selectChat(submissionChatId);
        return;
      }
      if (onlyWhenEmpty && !isFree()) return;
      Object.assign(session, { selected: submissionChatId, stagedChatId: null });
    }
    this.#show(session);
  };

  /** What was on its way when the page was left, and has arrived since, is no draft any more. */
  async forgetArrived(): Promise<void> {
    const { api, state, composer } = this.#options;
    const isSameAccount = state.noteAccount();
    await Promise.all(
      composer.uncertain().map(async (session) => {
        const { clientMessageId } = session;
        const isThere = await hasArrived(api, session.submissionChatId, clientMessageId);
        const isUnchanged = session.clientMessageId === clientMessageId;
        if (isThere && isUnchanged && isSameAccount()) composer.forget(session);
      }),
    );
  }

  /** What a closed window has left for the chat that is shown comes into its composer, if nothing is written there. */
  async takeLeft(chatId: string): Promise<void> {
    const { api, state, composer } = this.#options;
    const { left, taken } = api?.drafts ?? {};
    const { session } = composer;
    if (!left || hasContent(session)) return;
    const isSameAccount = state.noteAccount();
    const found = await left(chatId).catch(() => null);
    if (!found || !isSameAccount() || hasContent(session)) return;
    composer.giveBack(session, found.entry);
    // Until it is saved here, it stays there.
    await composer.saved().then(
      () => taken?.(found.owner, found.entry.key),
      () => undefined,
    );
  }

  #show(session: ComposerSession): void {
    const { composer, notices, translate, selectChat } = this.#options;
    const { pending, selected } = session;
    // Only another new chat needs its place.
    if (selected === null && !composer.isCurrent({ session })) composer.preserveNewDraft();
    delete session.pending;
    composer.enter(session, { draftsShown: false, chatLoadFailed: false });
    if (pending) composer.showRecovery();
    if (selected !== null) void selectChat(selected, { preserveComposer: true });
    if (session.attachments.some(({ unavailable }) => unavailable)) {
      notices.setNotice(translate("drafts.attachmentsUnavailable"), true);
    }
  }

  async #readAgain(key: string): Promise<ComposerSession | undefined> {
    const { composer } = this.#options;
    try {
      await composer.loadDrafts();
    } catch {
      this.#tellFailure();
    }
    return composer.savedSession(key);
  }

  /** Nothing when nobody can tell. */
  async #isUnsent(session: ComposerSession, isAsked: boolean): Promise<boolean | undefined> {
    const { api, records } = this.#options;
    const { clientMessageId, submissionChatId = "" } = session;
    try {
      const isThere = await hasArrived(api, submissionChatId, clientMessageId);
      if (isThere === false) await records.read(submissionChatId);
      if (isThere !== undefined) return !isThere;
    } catch {
      // As if nobody could be asked.
    }
    if (isAsked) this.#tellFailure();
    return undefined;
  }

  #tellFailure(): void {
    const { notices, translate } = this.#options;
    notices.setNotice(translate("drafts.loadFailed"), true);
  }
}
