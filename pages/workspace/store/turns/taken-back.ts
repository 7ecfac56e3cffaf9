import type { DraftEntry } from "@zundra/protocol/records/drafts";
import type { ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Drafts } from "../drafts/drafts.ts";
import { hasArrived } from "../has-arrived.ts";
import { pendingDraft } from "../sending/outgoing.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { UserMessage } from "./user-message.ts";

export interface TakenBackOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  drafts: Drafts;
  composer: Composer;
}

interface Taken {
  /** The composer of the message's chat. */
  session: ComposerSession;
  /** Of the waiting message, or of the turn. */
  id: string;
  message: UserMessage;
}

/**
 * Messages on their way from a chat or its queue back into the composer. They are among the saved drafts before
 * they leave: whatever becomes of the page, a message is there or here.
 */
export class TakenBack {
  readonly #options: TakenBackOptions;
  readonly #entries = new Map<string, DraftEntry>();

  constructor(options: TakenBackOptions) {
    this.#options = options;
    options.drafts.addSource(() => [...this.#entries.values()]);
  }

  /**
   * `take` has the main process remove the message. Gives its answer, or nothing when that was lost. Rejects when
   * the message stays where it is.
   */
  async take<Answer>(
    { session, id, message }: Taken,
    take: () => Promise<Answer>,
  ): Promise<Answer | undefined> {
    const { state, drafts, composer } = this.#options;
    const isSameAccount = state.noteAccount();
    const entry = pendingDraft(session, message, id);
    this.#entries.set(id, entry);
    let answer: Answer | undefined;
    try {
      await drafts.persistAtOnce();
      answer = await take();
    } catch (error) {
      const isThere = await hasArrived(this.#options.api, entry.submissionChatId, id);
      if (!isSameAccount()) throw error;
      if (isThere !== false) {
        this.#entries.delete(id);
        // Whoever opens it later finds out.
        if (isThere === undefined) composer.keepAside(entry);
        void drafts.persistDrafts();
        throw error;
      }
    }
    if (!isSameAccount()) return answer;
    this.#entries.delete(id);
    composer.giveBack(session, { draft: message.text, attachments: message.attachments });
    return answer;
  }

  forgetAccount(): void {
    this.#entries.clear();
  }
}
