import type { Translate } from "@zundra/localization/strings";
import { moduleForChat } from "@zundra/protocol/chat-list";
import type { ChatActionOptions } from "@zundra/protocol/records/chat-input";
import type { ChatModule } from "@zundra/protocol/records/choices";
import type { SearchReply } from "@zundra/protocol/records/search";
import { isRecord } from "@zundra/protocol/values";
import type { ChatList } from "../chat-list/chat-list.ts";
import { type ComposerSession, emptyComposer } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import { NewestRequest } from "../newest-request.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { TurnTarget } from "../snapshot.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { Ui } from "../ui.ts";
import { refusesOffline } from "../projects/offline-project.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";
import { ChatMaker } from "./chat-maker.ts";
import { ChatRemoval } from "./chat-removal.ts";
import { DraftRestorer } from "./draft-restorer.ts";
import { Navigation } from "./navigation.ts";
import { QueueView } from "./queue-view.ts";

export interface ChatsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  ui: Pick<Ui, "setUi">;
  records: Records;
  composer: Composer;
  chatList: ChatList;
  /** Begins a new chat in a project. */
  useProject: (projectId: string) => void;
}

export interface SelectOptions {
  /** The composer stays as it is. */
  preserveComposer?: boolean;
  /** False: the way back doesn't lead here. */
  history?: boolean;
}

export interface ModuleOptions {
  /** False: without the chat that it showed last. */
  restore?: boolean;
  history?: boolean;
}

interface BeginOptions {
  module: unknown;
  chatId: string | undefined;
  /** Of the draft that the window showed last. */
  draftKey: string | undefined;
}

/** A chat, and a request or a turn in it. */
type NoticeTarget = Partial<TurnTarget> & { chatId: string; requestId?: string };

/** How many turns a chat shows at first. */
const firstTurns = 35;

/** What another chat, or a new one, begins with. */
const freshView = {
  chatLoading: false,
  chatLoadFailed: false,
  turnTarget: null,
  visibleTurns: firstTurns,
  notice: null,
} satisfies SnapshotPatch;

/** Which chat is shown, and the way back. */
export class Chats {
  readonly #options: ChatsOptions;
  readonly #navigation: Navigation;
  readonly #maker: ChatMaker;
  readonly #removal: ChatRemoval;
  readonly #restorer: DraftRestorer;
  readonly #reads = new NewestRequest();
  /** Search results and notices: only the last one is gone to. */
  readonly #targets = new NewestRequest();

  readonly deleteChat: ChatRemoval["deleteChat"];
  readonly toggleArchive: ChatRemoval["toggleArchive"];
  readonly clearChatOptimistic: ChatRemoval["clearChatOptimistic"];
  readonly restoreDraft: DraftRestorer["restoreDraft"];
  readonly queueUpdated: QueueView["updated"];

  constructor(options: ChatsOptions) {
    this.#options = options;
    const { newChat, selectChat } = this;
    this.#navigation = new Navigation(options.state);
    this.#maker = new ChatMaker(options);
    this.#removal = new ChatRemoval({ ...options, newChat, selectChat });
    this.#restorer = new DraftRestorer({ ...options, selectChat });
    options.state.addRule({
      // Who answers in the open chat is chosen in the composer, too.
      settle: ({ chat, agent }, before) =>
        chat?.agent && chat !== before.chat && chat.agent !== agent
          ? { agent: chat.agent }
          : undefined,
    });
    this.deleteChat = this.#removal.deleteChat;
    this.toggleArchive = this.#removal.toggleArchive;
    this.clearChatOptimistic = this.#removal.clearChatOptimistic;
    this.restoreDraft = this.#restorer.restoreDraft;
    this.queueUpdated = new QueueView(options.api, options.state).updated;
  }

  /** Shows what the page was opened for, or what was being written in it last. */
  readonly begin = async ({ module, chatId, draftKey }: BeginOptions): Promise<void> => {
    void this.#restorer.forgetArrived();
    if (chatId && (await this.#isThere(chatId))) void this.selectChat(chatId);
    else if (draftKey) void this.restoreDraft(draftKey, true);
    else void this.activateModule(module === "code" ? module : "work");
  };

  /** Shows the chat at once, as far as it is known, and resolves when it has been read. */
  readonly selectChat = async (
    chatId: string,
    { preserveComposer = false, history = true }: SelectOptions = {},
  ): Promise<void> => {
    const { api, state, records, composer, chatList, stored } = this.#options;
    if (chatList.isDeleting(chatId)) return;
    const before = state.getSnapshot();
    const row = before.chats.find(({ id }) => id === chatId);
    const known = records.get(chatId) ?? row;
    const module = known ? moduleForChat(known) : before.module;
    const hasTurns = (records.get(chatId)?.turns.length ?? 0) > 0 || row?.turnCount === 0;
    const view: SnapshotPatch = {
      ...freshView,
      ...(module !== before.module && { archived: false, pinnedOnly: false, search: "" }),
      chatLoading: Boolean(api) && !hasTurns,
    };
    if (preserveComposer) state.commit({ ...view, module, selected: chatId });
    else composer.enter(this.#sessionOf(chatId, module), view);
    if (module !== before.module) stored.save("module", module);
    if (history) this.#navigation.record();
    if (before.windowActive !== false) chatList.seen(chatId);
    void this.#restorer.takeLeft(chatId);
    await this.#read(chatId);
  };

  readonly newChat = (): void => {
    const { composer, stored } = this.#options;
    composer.preserveNewDraft();
    const other = composer.sessionOf("work", null);
    if (other) composer.preserveNewDraft(other);

    this.#enterNew(this.#emptySession("work"));
    stored.save("module", "work");
    this.#navigation.record();
  };

  readonly activateModule = async (
    module: ChatModule,
    { restore = true, history = true }: ModuleOptions = {},
  ): Promise<void> => {
    const { state, composer, stored } = this.#options;
    const isOther = module !== state.getSnapshot().module;
    const last = restore ? composer.lastSessionOf(module) : undefined;
    if (isOther || !restore) {
      const view = { ...freshView, archived: false, pinnedOnly: false, search: "" };
      composer.enter(last ?? this.#emptySession(module), view);
      stored.save("module", module);
    }
    if (history) this.#navigation.record();
    const { selected } = state.getSnapshot();
    if (isOther && selected !== null) {
      await this.selectChat(selected, { preserveComposer: true, history: false });
    }
  };

  readonly openSearchResult = async (
    result: Pick<SearchReply["results"][number], "kind" | "projectId" | "chatId" | "turnId">,
  ): Promise<void> => {
    const { state, ui, useProject } = this.#options;
    const { kind, projectId, chatId, turnId } = result;
    ui.setUi({ searchShown: false, search: "", unreadOnly: false });
    if (kind === "project" && projectId) {
      const { projects, collapsedProjects } = state.getSnapshot();
      const isArchived = projects.find(({ id }) => id === projectId)?.state === "archived";
      const unfolded = collapsedProjects.filter((id) => id !== projectId);
      if (isArchived) ui.setUi({ archived: true, collapsedProjects: unfolded });
      else useProject(projectId);
    } else if (chatId && (await this.#isThere(chatId))) {
      await this.#show({ chatId, ...(turnId && { turnId }) });
    }
  };

  /**
   * Gives the id of the message's chat; a new message gets one, which then belongs to its composer.
   * `beforeShown` is called before anybody sees the new chat. Rejects when it can't be made.
   */
  readonly ensureChat: ChatMaker["ensure"] = (...asked) => this.#maker.ensure(...asked);

  readonly runAction = async (
    chatId: string,
    action: "compact" | "review" | "fork",
    options?: ChatActionOptions,
  ): Promise<void> => {
    const { api, state, records, notices } = this.#options;
    if (refusesOffline(this.#options, chatId)) return;
    const isSameAccount = state.noteAccount();
    const askedAt = records.revision;
    try {
      const answer = await api?.chats?.action?.(chatId, action, options);
      if (!isSameAccount() || !isRecord(answer) || !Array.isArray(answer.turns)) return;
      const chat = records.receive(answer as never, askedAt);
      if (action === "fork" && chat.id !== chatId) await this.selectChat(chat.id);
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
    }
  };

  /** -1: back, 1: forward. */
  readonly stepNavigation = (step: -1 | 1): void => {
    const { composer, chatList, stored } = this.#options;
    const entry = this.#navigation.step(step, chatList.isGone);
    if (!entry) return;
    const { module, chatId } = entry;
    if (chatId !== null) void this.selectChat(chatId, { history: false });
    else {
      // With what was begun there.
      this.#enterNew(composer.sessionOf(module, null) ?? this.#emptySession(module));
      stored.save("module", module);
    }
  };

  /** Brings a turn of the open chat into view. */
  readonly revealTurn = (target: TurnTarget): void => {
    const { chat, visibleTurns } = this.#options.state.getSnapshot();
    const place = chat?.turns.findIndex(({ id }) => id === target.turnId) ?? -1;
    if (!chat || chat.id !== target.chatId || place < 0) return;
    this.#options.state.commit({
      turnTarget: { ...target },
      visibleTurns: Math.max(visibleTurns, chat.turns.length - place),
    });
  };

  readonly clearTurnTarget = (): void => this.#options.state.commit({ turnTarget: null });

  /** Shows what the notice was about that the user clicked. */
  readonly takeNotificationTarget = async (): Promise<void> => {
    const { api, state } = this.#options;
    if (!state.getSnapshot().initialized) return;
    const isSameAccount = state.noteAccount();
    const target = await api?.notifications?.takeTarget?.().catch(() => null);
    if (target && isSameAccount()) await this.openCloudNotice(target);
  };

  /** Shows a chat, and a request or a turn in it. Where the chat has gone, everything stays as it is. */
  readonly openCloudNotice = async (target: NoticeTarget): Promise<void> => {
    if (!(await this.#isThere(target.chatId))) return;
    const view = { settingsOpen: false, searchShown: false, search: "", unreadOnly: false };
    this.#options.ui.setUi(view);
    await this.#show(target);
  };

  /** The chat was deleted, here or elsewhere. What was written for it goes on as a new message. */
  readonly chatDeleted = (chatId: string): void => {
    const { api, state, records, composer, chatList, notices, translate } = this.#options;
    const isOwn = chatList.isDeleting(chatId);
    // It was told before.
    if (!isOwn && chatList.isGone(chatId)) return;
    const isShown = state.getSnapshot().selected === chatId;
    records.forget(chatId);
    chatList.chatDeleted(chatId);
    if (isOwn) return;
    const { session } = composer;
    if (isShown) this.newChat();
    composer.releaseChat(chatId);
    if (!isShown) return;
    if (api?.workspaceCloud) notices.setNotice(translate("local.chat.deletedElsewhere"));
    const { draft } = session;
    // What is still on its way may yet come back into it.
    composer.change(session, { draft: "" });
    if (draft.trim()) composer.setDraft(draft);
  };

  forgetAccount(): void {
    this.#reads.overtake();
    this.#targets.overtake();
  }

  #enterNew(session: ComposerSession): void {
    this.#reads.overtake();
    const view = { ...freshView, taskPanelOpen: false, archived: false };
    this.#options.composer.enter(session, view);
  }

  /** The composer of a chat, as it was left or as it begins. */
  #sessionOf(chatId: string, module: ChatModule): ComposerSession {
    const { state, records, composer } = this.#options;
    const before = state.getSnapshot();
    if (before.selected === chatId) return composer.session;
    const known = composer.sessionOf(module, chatId);
    const last = module === before.module ? before : composer.lastSessionOf(module);
    const config = last?.config ?? before.config;
    if (known) {
      known.config = module === before.module ? before.config : known.config;
      return known;
    }
    const chat = records.get(chatId) ?? before.chats.find(({ id }) => id === chatId);
    const { agent = "zundra", projectId = null } = chat ?? {};
    return { ...emptyComposer, module, selected: chatId, agent, projectId, config };
  }

  #emptySession(module: ChatModule): ComposerSession {
    const { agent, config } = this.#options.state.getSnapshot();
    const own = { ...config, scope: "scratch" as const, cwd: null };
    return { ...emptyComposer, module, selected: null, agent, projectId: null, config: own };
  }

  async #read(chatId: string): Promise<void> {
    const { api, state, records, notices } = this.#options;
    if (!api?.chats?.get) return;
    const isNewest = this.#reads.begin();
    const isSameAccount = state.noteAccount();
    const isShown = () => isNewest() && isSameAccount() && state.getSnapshot().selected === chatId;
    try {
      await records.read(chatId);
      if (isShown()) state.commit({ chatLoading: false, chatLoadFailed: false });
    } catch (error) {
      if (!isShown()) return;
      state.commit({ chatLoading: false, chatLoadFailed: true });
      notices.notifyError(error);
    }
  }

  /** Whoever follows an old link or notice reads that its chat has gone. */
  async #isThere(chatId: string): Promise<boolean> {
    const { state, translate, notices, chatList } = this.#options;
    const isSameAccount = state.noteAccount();
    try {
      const isThere = await chatList.isThere(chatId);
      if (!isThere && isSameAccount()) notices.setNotice(translate("error.chatNotFound"), true);
      return isThere && isSameAccount();
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
      return false;
    }
  }

  async #show(target: NoticeTarget): Promise<void> {
    const { state, records } = this.#options;
    const { chatId, turnId, requestId } = target;
    const isNewest = this.#targets.begin();
    const isSameAccount = state.noteAccount();
    const isShown = () => isNewest() && isSameAccount() && state.getSnapshot().selected === chatId;
    await this.selectChat(chatId);
    const [, preparedActionId] = /^bot-action-(.+)/.exec(requestId ?? "") ?? [];
    if (isShown() && preparedActionId) state.commit({ preparedActionId });
    else if (
      isShown() &&
      requestId &&
      state.getSnapshot().requests.some(({ id }) => id === requestId)
    ) {
      state.commit({ notificationRequestId: requestId });
    }
    if (!isShown() || !turnId) return;
    // It may be older than the turns that are here.
    const isHere = records.get(chatId)?.turns.some(({ id }) => id === turnId);
    if (!isHere) await records.whole(chatId).catch(() => undefined);
    if (isShown()) this.revealTurn({ ...target, chatId, turnId });
  }
}
