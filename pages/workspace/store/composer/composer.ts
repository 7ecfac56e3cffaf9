import type { Translate } from "@zundra/localization/strings";
import { applyChange, type TextChange } from "@zundra/protocol/text-change";
import type { ChatModule } from "@zundra/protocol/records/choices";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { DraftConfig, DraftEntry } from "@zundra/protocol/records/drafts";
import type { ComposerWork } from "../composer-work.ts";
import { draftKey, hasContent, separateDraftKey } from "../drafts/draft-keys.ts";
import type { Drafts } from "../drafts/drafts.ts";
import type { Notices } from "../notices.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { DraftNews, WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";
import { Attachments } from "./attachments.ts";
import {
  type ComposerCapture,
  type ComposerSession,
  contentIn,
  contentOf,
  isSameContent,
  leaveFiles,
} from "./composer-session.ts";
import { ComposerSessions } from "./composer-sessions.ts";
import { focusPrompt } from "./focus-prompt.ts";
import { nextChatConfig } from "./next-chat-config.ts";
import { attachmentsOf, isSameReference, withoutMention } from "./references.ts";
import { draftToRestore, restoredSession } from "./restored-drafts.ts";
import { StagedChats } from "./staged-chats.ts";
import { TextLog } from "./text-log.ts";

/** How long the composer says that its message may not have been sent, in milliseconds. */
const recoveryTime = 8000;

export interface ComposerOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: Pick<StoredSettings, "read">;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  drafts: Drafts;
  work: ComposerWork;
  /** The user writes something. */
  onWriting: () => void;
}

const noChange: TextChange = { at: 0, removed: 0, inserted: "" };

/** Takes away what was sent, and what parts it from the rest. */
function withoutSent(sent: string, at: number | undefined, draft: string): TextChange {
  if (sent === "" || at === undefined) return noChange;
  const rest = draft.slice(at + sent.length).trimStart();
  const start = rest === "" ? draft.slice(0, at).trimEnd().length : at;
  return { at: start, removed: draft.length - rest.length - start, inserted: "" };
}

/** Puts a text before what is written; the same text is there once. */
function withBefore(given: string, draft: string): TextChange {
  const isThere = given === draft || draft.startsWith(`${given}\n`);
  if (!given.trim() || isThere) return noChange;
  if (!draft.trim()) return { at: 0, removed: draft.length, inserted: given };
  return { ...noChange, inserted: `${given}\n` };
}

/**
 * What the user is writing, for each chat and for new ones. The snapshot shows one of these composers;
 * whatever changes there is taken over into it and saved, whoever committed it.
 */
export class Composer {
  readonly #options: ComposerOptions;
  readonly #sessions = new ComposerSessions();
  readonly #texts = new TextLog();
  readonly #attachments: Attachments;
  readonly #staged: StagedChats;
  #session: ComposerSession;
  /** What the page began with, as it was saved. */
  #loaded: ComposerSession | undefined;
  /** What was written when a message came back that may not have been sent. */
  #recovered: Pick<ComposerSession, "draft" | "attachments"> | undefined;
  #recoveryEnd: ReturnType<typeof setTimeout> | undefined;
  readonly #textListeners = new Set<(change: TextChange) => void>();

  readonly attachFiles: Attachments["attachFiles"];
  readonly attachFolder: Attachments["attachFolder"];
  readonly addContextReference: Attachments["addContextReference"];
  readonly takeFiles: Attachments["takeFiles"];

  constructor(options: ComposerOptions) {
    this.#options = options;
    const { state, drafts, work } = options;
    const { change, capture, isCurrent } = this;
    this.#session = { ...contentOf(state.getSnapshot()) };
    this.#sessions.put(this.#session);
    work.enter(this.#session);
    this.#staged = new StagedChats({ ...options, change });
    const attachments = { ...options, staged: this.#staged, change, capture, isCurrent };
    this.#attachments = new Attachments(attachments);
    this.attachFiles = this.#attachments.attachFiles;
    this.attachFolder = this.#attachments.attachFolder;
    this.addContextReference = this.#attachments.addContextReference;
    this.takeFiles = this.#attachments.takeFiles;

    drafts.addSource(() => this.#sessions.drafts(this.#session));
    state.addRule({
      settle: ({ draft, attachments: now, draftRecovery }) => {
        const isRecovered = this.#recovered?.draft === draft && this.#recovered.attachments === now;
        return isRecovered === draftRecovery ? undefined : { draftRecovery: isRecovered };
      },
      act: (now) => {
        if (!isSameContent(now, this.#session)) this.#take(now);
      },
    });
  }

  /** The one that is shown. */
  get session(): ComposerSession {
    return this.#session;
  }

  /** Nobody has written anything here since the page began. */
  get isUntouched(): boolean {
    const { draft, attachments } = this.#session;
    const isLoaded = this.#loaded?.draft === draft && this.#loaded.attachments === attachments;
    return isLoaded || !hasContent(this.#session);
  }

  /** Resolves when all that is written is on the disk. */
  readonly saved = (): Promise<void> => this.#options.drafts.persistAtOnce();

  readonly setDraft = (draft: string): void => {
    const { state, onWriting } = this.#options;
    if (draft.trim()) onWriting();
    state.commit({ draft, attachments: attachmentsOf(draft, state.getSnapshot().attachments) });
  };

  readonly capture = (): ComposerCapture => this.#captureOf(this.#session);

  /** Whether the composer still shows what it showed then. */
  readonly isCurrent = ({ session }: Pick<ComposerCapture, "session">): boolean =>
    session === this.#session;

  /** Changes one of the composers, also while the user is elsewhere. */
  readonly change = (session: ComposerSession, changes: Partial<ComposerSession>): void => {
    if (session === this.#session) this.#options.state.commit(contentIn(changes));
    this.#texts.changed(session, changes.draft ?? session.draft);
    Object.assign(session, changes);
    this.#sessions.put(session, session === this.#session);
    void this.#options.drafts.persistDrafts();
  };

  /**
   * Hears what the program takes out of the text that is shown, or puts into it, before anybody sees the next
   * snapshot. Ends with the returned function.
   */
  readonly onTextChange = (listener: (change: TextChange) => void): (() => void) => {
    this.#textListeners.add(listener);
    return () => void this.#textListeners.delete(listener);
  };

  /** Every message that has no chat yet gets the permission, wherever it was begun. */
  readonly setNewPermission = (permission: DraftConfig["permission"]): void => {
    for (const session of this.#sessions.all()) {
      const { selected, config } = session;
      if (selected !== null || config.permission === permission) continue;
      this.change(session, { config: { ...config, permission } });
    }
  };

  /** Takes away what was sent; what the user has written since stays. */
  readonly complete = ({ session, textRevision, ...sent }: ComposerCapture): void => {
    const place = this.#texts.placeOf(session, sent.draft, textRevision);
    // What the message mentions may have been found since.
    const isSent = (attachment: ChatAttachment) =>
      sent.attachments.some(
        (other) => other.id === attachment.id || isSameReference(other, attachment),
      );
    this.#changeText(session, withoutSent(sent.draft, place, session.draft), {
      pending: false,
      attachments: session.attachments.filter((attachment) => !isSent(attachment)),
      ...(session.workflowMode === sent.workflowMode && { workflowMode: null }),
      ...(session.replyTarget === sent.replyTarget && { replyTarget: null }),
    });
  };

  /** A message that had come back into its composer has arrived all the same. */
  readonly arrived = (clientMessageId: string): void => {
    for (const session of this.#sessions.all()) {
      if (session.clientMessageId === clientMessageId) this.complete(this.#captureOf(session));
    }
  };

  /** Keeps a message among the saved drafts, since its composer holds another one. */
  readonly keepAside = (entry: DraftEntry): void => {
    this.#sessions.add(restoredSession(entry), false);
    void this.#options.drafts.persistDrafts();
  };

  /** Other devices have changed drafts. The one that is being written here stays as it is. */
  readonly takeNews = (news: readonly DraftNews[]): void => {
    for (const { key, entry } of news) {
      const session = this.#sessions.get(key);
      if (session === this.#session) continue;
      const { draft = "", attachments = [] } = entry ?? {};
      if (session && (entry || session.selected !== null)) {
        this.change(session, { draft, attachments });
      } else if (session) this.#sessions.delete(session);
      else if (entry) {
        // Under another key it would be taken for a new one, there and here.
        const { storageKey: _own, ...added } = restoredSession(entry);
        const isUsual = key === draftKey(entry);
        this.#sessions.add({ ...added, ...(!isUsual && { storageKey: key }) }, false);
      }
    }
    void this.#options.drafts.persistDrafts();
  };

  readonly setReplyTarget = (replyTarget: WorkspaceSnapshot["replyTarget"]): void =>
    this.#options.state.commit({ replyTarget });

  /** Puts a message back into the composer, before what the user has written meanwhile. */
  readonly editUserMessage = (text: string, attachments: readonly ChatAttachment[] = []): void => {
    this.giveBack(this.#session, { draft: text, attachments });
    focusPrompt();
  };

  /** The same for any composer. */
  readonly giveBack = (
    session: ComposerSession,
    message: Pick<ComposerSession, "draft" | "attachments">,
  ): void => {
    const all = [...message.attachments, ...session.attachments];
    this.#changeText(session, withBefore(message.draft, session.draft), {
      attachments: [...new Map(all.map((entry) => [entry.id || entry.path, entry])).values()],
    });
  };

  readonly removeAttachment = (id: string): void => {
    const { draft, attachments } = this.#options.state.getSnapshot();
    const token = attachments.find((attachment) => attachment.id === id)?.reference?.token;
    this.#options.state.commit({
      attachments: attachments.filter((attachment) => attachment.id !== id),
      ...(token && { draft: withoutMention(draft, token) }),
    });
    this.#staged.discardEmpty(this.#session);
  };

  /** The chat that holds the attachments of a message; a new one gets a chat for them. */
  readonly ensureAttachmentChat = (capture: ComposerCapture): Promise<string> =>
    this.#staged.ensure(capture.session);

  /** Keeps the chat that holds a message's attachments, until the returned function is called. */
  readonly holdAttachmentChat = (session: ComposerSession): (() => void) =>
    this.#staged.hold(session);

  /** The chat only holds the attachments of a message that wasn't sent yet. */
  readonly isStaged = (chatId: string): boolean =>
    this.#sessions.all().some(({ stagedChatId }) => stagedChatId === chatId);

  /** Turns to another composer. `changes` come with it, and have the last word. */
  readonly enter = (session: ComposerSession, changes: SnapshotPatch = {}): void => {
    const { state, stored, work, drafts } = this.#options;
    delete session.storageKey;
    if (session !== this.#session) leaveFiles(this.#session);
    this.#session = session;
    this.#sessions.put(session);
    work.enter(session);
    const next = { ...state.getSnapshot(), ...contentOf(session), ...changes };
    const config = next.selected === null ? nextChatConfig(next, stored) : next.config;
    state.commit({ ...contentOf(session), ...changes, config });
    void drafts.persistDrafts();
  };

  /** The composer of a chat, or of the next new one, if there was one. */
  readonly sessionOf = (module: ChatModule, selected: string | null): ComposerSession | undefined =>
    this.#sessions.get(draftKey({ module, selected }));

  /** The composer that a module showed last. */
  readonly lastSessionOf = (module: ChatModule): ComposerSession | undefined =>
    this.#sessions.lastOf(module);

  /** By the key of a saved draft, also where it has another one since. */
  readonly savedSession = (key: string): ComposerSession | undefined =>
    this.#sessions.get(key) ??
    this.#sessions.all().find(({ originalStorageKey }) => originalStorageKey === key);

  /** Makes room for another new chat: what was written for this one becomes a saved draft. */
  readonly preserveNewDraft = (session: ComposerSession = this.#session): void => {
    if (session.selected !== null) return;
    if (hasContent(session)) {
      this.change(session, { storageKey: separateDraftKey(session.module) });
    } else this.#staged.discardEmpty(session);
  };

  /** A new chat's composer that was left with something in it. */
  readonly findNewDraft = (
    isWanted: (session: ComposerSession) => boolean,
  ): ComposerSession | undefined =>
    this.#sessions
      .all()
      .find((session) => session.selected === null && hasContent(session) && isWanted(session));

  /** The chat has gone, and what was written for it. */
  readonly forgetChat = (chatId: string): void => {
    for (const session of this.#ofChat(chatId)) this.#sessions.delete(session);
    void this.#options.drafts.persistDrafts();
  };

  /** Somebody else has deleted the chat: what was written for it becomes a draft of its own. */
  readonly releaseChat = (chatId: string): void => this.#ofChat(chatId).forEach(this.release);

  /** The same for a single draft, whose message may have been on its way. */
  readonly release = (session: ComposerSession): void => {
    delete session.clientMessageId;
    delete session.submissionChatId;
    const storageKey = separateDraftKey(session.module);
    this.change(session, { selected: null, stagedChatId: null, attachments: [], storageKey });
  };

  /** Those that aren't shown and hold a message of which nobody knows whether it arrived. */
  readonly uncertain = (): ComposerSession[] =>
    this.#sessions
      .all()
      .filter((session) => session !== this.#session && session.submissionChatId !== undefined);

  readonly forget = (session: ComposerSession): void => {
    this.#sessions.delete(session);
    void this.#options.drafts.persistDrafts();
  };

  /** Reads the saved drafts; gives the key of the one to show. */
  readonly loadDrafts = async (): Promise<string | undefined> => {
    const { drafts } = this.#options;
    const isFirst = !drafts.isReady;
    const saved = await drafts.loadDrafts();
    if (!saved) return undefined;
    for (const entry of saved.entries) {
      // What the page has already is newer.
      if (!isFirst && this.savedSession(entry.key)) continue;
      this.#sessions.add(restoredSession(entry), !entry.clientMessageId && !entry.pending);
    }
    const shown = this.sessionOf(this.#session.module, this.#session.selected);
    if (shown && shown !== this.#session) {
      this.enter(shown);
      this.#loaded = { ...shown };
    }
    return draftToRestore(saved);
  };

  /** Says for a while that the message may not have been sent. */
  readonly showRecovery = (): void => {
    clearTimeout(this.#recoveryEnd);
    const { draft, attachments } = this.#options.state.getSnapshot();
    this.#recovered = { draft, attachments };
    this.#options.state.commit({});
    this.#recoveryEnd = setTimeout(this.dismissDraftRecovery, recoveryTime);
  };

  readonly dismissDraftRecovery = (): void => {
    clearTimeout(this.#recoveryEnd);
    this.#recovered = undefined;
    this.#options.state.commit({});
  };

  stop(): void {
    clearTimeout(this.#recoveryEnd);
  }

  /** `next`: what the page shows afterwards. */
  forgetAccount(next: WorkspaceSnapshot): void {
    clearTimeout(this.#recoveryEnd);
    this.#recovered = undefined;
    this.#loaded = undefined;
    this.#sessions.clear();
    this.#session = { ...contentOf(next) };
    this.#sessions.put(this.#session);
    this.#options.work.enter(this.#session);
  }

  #captureOf(session: ComposerSession): ComposerCapture {
    return { ...session, session, textRevision: this.#texts.revisionOf(session) };
  }

  /** Whoever shows or looks for the text hears exactly what happens to it: two texts alone don't tell. */
  #changeText(
    session: ComposerSession,
    change: TextChange,
    changes: Partial<ComposerSession>,
  ): void {
    const draft = applyChange(session.draft, change);
    if (session === this.#session && draft !== session.draft) {
      for (const listener of this.#textListeners) listener(change);
    }
    this.#texts.changed(session, draft, change);
    session.draft = draft;
    this.change(session, { ...changes, draft });
  }

  /** But for the one that is shown. */
  #ofChat(chatId: string): ComposerSession[] {
    return this.#sessions
      .all()
      .filter(
        (session) =>
          session !== this.#session &&
          (session.selected === chatId || session.stagedChatId === chatId),
      );
  }

  #take(now: WorkspaceSnapshot): void {
    const session = this.#session;
    const isOtherMessage = now.draft !== session.draft || now.attachments !== session.attachments;
    if (isOtherMessage) {
      // A changed message is a new one: nobody needs to ask what became of the last.
      delete session.pending;
      delete session.clientMessageId;
      delete session.submissionChatId;
    }
    this.#texts.changed(session, now.draft);
    Object.assign(session, contentOf(now));
    delete session.storageKey;
    this.#sessions.put(session);
    void this.#options.drafts.persistDrafts();
  }
}
