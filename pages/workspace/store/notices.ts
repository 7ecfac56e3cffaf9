import type { Translate } from "@zundra/localization/strings";
import { friendlyErrorFeedback, friendlyErrorText } from "../facts/errors/error-feedback.ts";
import { isCreditsExhaustedError } from "../facts/models/gemini-access.ts";
import { hasInlineTurnError } from "./events/event-notices.ts";
import type { Notice, WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceState } from "./workspace-state.ts";

/** How long a notice of success stays, in milliseconds. */
const successLifetime = 6000;

/** The one line in which the workspace speaks to the user. */
export class Notices {
  readonly #state: WorkspaceState;
  readonly #t: Translate;
  readonly #saveDrafts: () => void;
  #dismissal: ReturnType<typeof setTimeout> | undefined;

  /** `saveDrafts`: tries again to save what is written. */
  constructor(state: WorkspaceState, translate: Translate, saveDrafts = () => {}) {
    this.#saveDrafts = saveDrafts;
    this.#state = state;
    this.#t = translate;
    state.addRule({
      settle: (next) => (this.#isSettled(next) ? { notice: null } : undefined),
      act: (now, before) => {
        if (now.notice !== before.notice) this.#dismissLater(now.notice);
        if (isToldByChat(now, before)) this.clearNotice();
      },
    });
  }

  /** Shows a text, unless it is shown already. An empty one says nothing. */
  readonly setNotice = (message: string, error = false, kind?: string, tone?: string): void => {
    const notice = this.#make(message.trim(), error, kind, tone);
    // The composer tells of it, for as long as it is so.
    if (notice.message === this.#t("drafts.saveFailed")) {
      this.#saveDrafts();
      return;
    }
    const { notice: shown } = this.#state.getSnapshot();
    const isShown =
      shown?.message === notice.message &&
      shown.error === notice.error &&
      shown.kind === notice.kind &&
      shown.tone === notice.tone;
    if (notice.message && !isShown) this.#state.commit({ notice });
  };

  /** Tells of a failure in words for the user; of one that is none, nothing. */
  readonly notifyError = (error: unknown, kind?: string): void => {
    const text = friendlyErrorFeedback(error, this.#t);
    if (text) this.setNotice(text, true, kind);
  };

  readonly friendlyError = (error: unknown): string => friendlyErrorText(error, this.#t);

  /** The failure is mended: whoever still reads of it needn't. */
  readonly clearError = (error: unknown): void => {
    const text = friendlyErrorFeedback(error, this.#t);
    if (text) this.clearText(text);
  };

  /** What it says is over, whatever else may be shown by now. */
  readonly clearText = (message: string): void => {
    if (this.#state.getSnapshot().notice?.message === message) this.clearNotice();
  };

  readonly clearNotice = (): void => this.#state.commit({ notice: null });

  stop(): void {
    clearTimeout(this.#dismissal);
  }

  #make(message: string, error: boolean, kind?: string, tone?: string): Notice {
    const ownTone = tone === (error ? "error" : "info") ? undefined : tone;
    const notice: Notice = { message, error, ...(ownTone && { tone: ownTone }) };
    if (message === this.#t("storage.quotaExceeded")) {
      const label = this.#t("storage.manage");
      const action = { label, tab: "general", section: "cloud-storage" };
      return { ...notice, kind: "storage-quota", action };
    }
    if (kind) return { ...notice, kind };
    return ownTone === "success" && !error ? { ...notice, autoDismiss: true } : notice;
  }

  /** There is something to pay with again. */
  #isSettled(snapshot: WorkspaceSnapshot): boolean {
    return isCreditsExhaustedError(snapshot, snapshot.notice, this.#t);
  }

  #dismissLater(notice: Notice | null): void {
    clearTimeout(this.#dismissal);
    if (notice?.autoDismiss) this.#dismissal = setTimeout(this.clearNotice, successLifetime);
  }
}

/** The turn has failed meanwhile, and says why itself. */
const isToldByChat = ({ notice, chat }: WorkspaceSnapshot, before: WorkspaceSnapshot): boolean =>
  notice?.kind === "agent-error" &&
  chat?.id === before.chat?.id &&
  hasInlineTurnError(chat) &&
  !hasInlineTurnError(before.chat);
