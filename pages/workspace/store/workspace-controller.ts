import type { Translate } from "@zundra/localization/strings";
import { Account } from "./account.ts";
import { Agents } from "./agents/agents.ts";
import { Assistants } from "./assistants/assistants.ts";
import { Browser } from "./browser/browser.ts";
import { Canvas } from "./canvas/canvas.ts";
import { ChatList } from "./chat-list/chat-list.ts";
import { chatSelectionRule } from "./chat-selection.ts";
import { Chats } from "./chats/chats.ts";
import type { ClientProfile } from "./page/client-profile.ts";
import { ComposerWork } from "./composer-work.ts";
import { Composer } from "./composer/composer.ts";
import { Devices } from "./devices.ts";
import { Drafts } from "./drafts/drafts.ts";
import { Extensions } from "./extensions/extensions.ts";
import { Handovers } from "./handovers/handovers.ts";
import { firstSnapshot, rememberedLayout } from "./first-snapshot.ts";
import { Goals } from "./goals/goals.ts";
import { Links } from "./events/links.ts";
import { listen } from "./events/listening.ts";
import { Notices } from "./notices.ts";
import { reportActivity } from "./page/page-activity.ts";
import { Previews } from "./previews/previews.ts";
import { Projects } from "./projects/projects.ts";
import { NewsOrder } from "./records/news-order.ts";
import { Records } from "./records/records.ts";
import { Requests } from "./requests/requests.ts";
import { Deliveries } from "./sending/deliveries.ts";
import { Outbox } from "./sending/outbox.ts";
import { Refusals } from "./sending/refusals.ts";
import { RefusedMessages } from "./sending/refused-messages.ts";
import { Waking } from "./sending/waking.ts";
import { Schedules } from "./schedules/schedules.ts";
import { Sending } from "./sending/sending.ts";
import { Settings } from "./settings/settings.ts";
import { SharedFolders } from "./cloud/shared-folders.ts";
import { SideQuestions } from "./side-questions/side-questions.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import { type BootOptions, StartUp } from "./page/start-up.ts";
import { type SettingsStorage, StoredSettings } from "./settings/stored-settings.ts";
import { SyncHealth } from "./cloud/sync-health.ts";
import { Stops } from "./turns/stops.ts";
import { tryUntilDone } from "./try-until-done.ts";
import { Turns } from "./turns/turns.ts";
import { Ui } from "./ui.ts";
import { hearWorkbench } from "./events/workbench-events.ts";
import type { WorkspaceApi, WorkspaceEvent } from "./workspace-api.ts";
import { WorkspaceState } from "./workspace-state.ts";

export interface WorkspaceControllerOptions {
  translate?: Translate;
  /** Where the page keeps its own settings. */
  storage?: SettingsStorage;
  clientProfile?: ClientProfile;
  /** What the first snapshot has in place of the usual. */
  initial?: Partial<WorkspaceSnapshot>;
}

/**
 * The one store of a page. It only puts its families together: each has its own state, gets just
 * what it uses, and changes the snapshot through `commit` alone. Callers go through the family:
 * `store.account.signIn("google")`.
 *
 * They are made in this order, and each may ask those before it; what a family needs of a later one is a
 * function that it is given.
 *
 * - `account`, `notices`, `settings`, `ui`: who uses the page, what it says, how it looks
 * - `devices`: the other computers, phones and browsers of the account
 * - `extensions`: the tool servers, skills and plugins of all agents
 * - `records`: the chats that were read, and how they go on
 * - `drafts`: keeps what wasn't sent; `composer`: what is being written, for each chat
 * - `chatList`: the rows of all chats and what the user changes in them; `chats`: which one is shown
 * - `assistants`: those of the account that are always there
 * - `projects`: where chats work; `agents`: who answers
 * - `requests`: approvals and questions; `canvas`: what is open beside the chat; `previews`: projects that run there,
 *   `browser`: pages of the web, `handovers`: what agents leave to the user there
 * - `schedules`: work that begins by itself
 * - `turns`: stopping, editing and repeating; `goals`, `sideQuestions`; `sending`: new messages, commands; `waking`: those for a device that is away
 *
 * A new family has its first fields in `first-snapshot.ts`, what it hears in `listening.ts`, what it
 * loads in `#loadWorkspace`, and what it forgets in `#forgetAccount`. What must hold after every
 * commit it says with `state.addRule`.
 */
export class WorkspaceController {
  readonly api: WorkspaceApi | undefined;
  readonly clientProfile: ClientProfile;
  readonly getSnapshot: () => WorkspaceSnapshot;
  readonly subscribe: (listener: () => void) => () => void;
  /** What every component may need: one line for the user. */
  readonly setNotice: Notices["setNotice"];
  readonly boot: (options?: BootOptions) => Promise<void>;

  readonly account: Account;
  readonly notices: Notices;
  readonly settings: Settings;
  readonly devices: Devices;
  readonly extensions: Extensions;
  readonly ui: Ui;
  readonly records: Records;
  readonly drafts: Drafts;
  readonly composer: Composer;
  readonly chatList: ChatList;
  readonly chats: Chats;
  readonly assistants: Assistants;
  readonly projects: Projects;
  readonly agents: Agents;
  readonly requests: Requests;
  readonly canvas: Canvas;
  readonly previews: Previews;
  readonly browser: Browser;
  readonly handovers: Handovers;
  readonly schedules: Schedules;
  readonly turns: Turns;
  readonly goals: Goals;
  readonly sideQuestions: SideQuestions;
  readonly sharedFolders: SharedFolders;
  readonly sending: Sending;
  readonly waking: Waking;
  readonly syncHealth: SyncHealth;

  readonly #stored: StoredSettings;
  readonly #state: WorkspaceState;
  readonly #work: ComposerWork;
  readonly #stops: Stops;
  readonly #outbox: Outbox;
  readonly #refusedMessages: RefusedMessages;
  readonly #translate: Translate;
  #subscriptions: (() => void)[] = [];

  constructor(api: WorkspaceApi | undefined, options: WorkspaceControllerOptions = {}) {
    const { storage, initial, clientProfile = usualClient } = options;
    const translate: Translate = (key, parameters) => options.translate?.(key, parameters) || key;
    const stored = new StoredSettings(storage);
    const state = new WorkspaceState(firstSnapshot(api, stored, initial));
    this.api = api;
    this.clientProfile = clientProfile;
    this.getSnapshot = state.getSnapshot;
    this.subscribe = state.subscribe;
    this.#stored = stored;
    this.#state = state;
    this.#translate = translate;

    state.addRule(chatSelectionRule);
    this.syncHealth = new SyncHealth(state, translate);
    const work = (this.#work = new ComposerWork(state));
    const saveDrafts = () => this.drafts.retryDraftSave();
    const notices = (this.notices = new Notices(state, translate, saveDrafts));
    this.setNotice = notices.setNotice;
    reportActivity({ api, state, work });

    const { notifyError } = notices;
    const common = { api, state, stored, translate, notices, notifyError };
    this.account = new Account(common);
    this.settings = new Settings({
      ...common,
      changeModel: (model) => this.agents.changeChat({ model }),
    });
    this.devices = new Devices(common);
    this.extensions = new Extensions(common);
    const ui = (this.ui = new Ui(common));

    const records = (this.records = new Records({
      ...common,
      rowChanged: (chatId) => this.chatList.refreshRow(chatId),
      readingRequests: (chatId) => this.requests.reading(chatId),
    }));
    const drafts = (this.drafts = new Drafts({
      ...common,
      reload: () => this.composer.loadDrafts(),
    }));
    const composer = (this.composer = new Composer({
      ...common,
      drafts,
      work,
      onWriting: () => {
        const { selected } = state.getSnapshot();
        if (selected !== null) api?.chats?.prewarm?.(selected);
        if (state.getSnapshot().activeGoal?.status === "completed") void this.goals.dismissGoal();
      },
    }));
    const { isStaged } = composer;
    const chatList = (this.chatList = new ChatList({ ...common, ui, records, isStaged }));
    const chats = (this.chats = new Chats({
      ...common,
      ui,
      records,
      composer,
      chatList,
      useProject: (projectId) => this.projects.useProject(projectId),
    }));
    this.assistants = new Assistants({ ...common, records });
    this.projects = new Projects({
      ...common,
      ui,
      records,
      composer,
      chatList,
      chats,
      useFolder: (cwd) => this.agents.changeChat({ scope: "folder", cwd }),
    });
    const { refreshSettings } = this.settings;
    const agents = (this.agents = new Agents({
      ...common,
      ui,
      composer,
      chatList,
      refreshSettings,
    }));
    const stops = (this.#stops = new Stops({
      records,
      changed: (chatId) => {
        records.refresh(chatId);
        this.requests.refresh();
      },
    }));
    this.requests = new Requests({ ...common, isStopped: stops.has });
    const previews = (this.previews = new Previews(common));
    const canvas = (this.canvas = new Canvas({
      ...common,
      ui,
      clientProfile,
      records,
      composer,
      findProjects: previews.refreshProjectPreviews,
      sideChatShown: (id) => this.sideQuestions.select(id),
      sideChatClosed: (id) => this.sideQuestions.forgetSideQuestion(id),
      pageClosed: (item) => this.browser.closePage(this.browser.browserTabIdFor(item)),
    }));
    this.browser = new Browser({ ...common, canvas });
    this.handovers = new Handovers({ api, state, canvas, chats, browser: this.browser });

    const schedules = (this.schedules = new Schedules({
      ...common,
      composer,
      work,
      chats,
      canvas,
    }));

    const refusedMessages = (this.#refusedMessages = new RefusedMessages({
      api,
      state,
      composer,
      drafts,
    }));
    const outbox = (this.#outbox = new Outbox({ state, records, drafts, composer }));
    const deliveries = new Deliveries({ api, state, records, drafts, outbox, stops });
    const refusals = new Refusals({ state, translate, notices, ui, agents });
    const sharedFolders = (this.sharedFolders = new SharedFolders(common));
    const waking = (this.waking = new Waking({ ...common, composer }));
    const writing = {
      ...common,
      waking,
      records,
      drafts,
      composer,
      work,
      outbox,
      deliveries,
      refusals,
    };
    const turns = (this.turns = new Turns({ ...writing, chatList, stops, sharedFolders }));
    const goals = (this.goals = new Goals({ ...common, records, composer, work, chats }));
    const sideQuestions = (this.sideQuestions = new SideQuestions({
      ...common,
      composer,
      agents,
      canvas,
    }));
    this.sending = new Sending({
      ...writing,
      chatList,
      chats,
      agents,
      turns,
      goals,
      sideQuestions,
      schedules,
      projects: this.projects,
      canvas,
      ui,
    });

    const links = new Links({ state, ui, chats });
    const startUp = new StartUp({
      api,
      state,
      notifyError,
      listen: () => {
        const order = new NewsOrder();
        const { syncHealth } = this;
        const own = { outbox, stops, order, refusedMessages, syncHealth };
        const hear = (event: WorkspaceEvent) =>
          hearWorkbench(event, { families: this, ...own, state, translate });
        const listeners = { families: this, state, startUp, links, hearWorkbench: hear };
        if (api) this.#subscriptions = listen(api, listeners);
      },
      loadWorkspace: (asked) => this.#loadWorkspace(asked),
      firstSnapshot: () => firstSnapshot(api, stored),
      forgetAccount: () => this.#forgetAccount(),
      loaded: links.loaded,
    });
    this.boot = startUp.boot;
  }

  /** Ends all that the page has under way. The last snapshot stays. */
  readonly destroy = (): void => {
    this.notices.stop();
    this.drafts.stop();
    this.composer.stop();
    this.turns.stop();
    this.canvas.stop();
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    this.#state.close();
    this.api?.dispose?.();
  };

  /** What can't be read is told in the end, and read again later; the page shows the rest. */
  async #loadWorkspace({ module, chat }: BootOptions): Promise<void> {
    const state = this.#state;
    const isSameAccount = state.noteAccount();
    this.#stored.account = state.getSnapshot().identity.user?.uid;
    state.commit(rememberedLayout(this.#stored));

    const draft = this.composer.loadDrafts().catch(() => {
      if (isSameAccount()) this.setNotice(this.#translate("drafts.loadFailed"), true);
    });
    const isShown = await this.#showKept(chat, isSameAccount);
    void this.assistants.refreshPersonalBots({ preferCache: !isShown });
    const reads = [
      () => this.settings.refreshSettings(),
      this.chatList.refreshList,
      this.projects.refreshProjects,
    ];
    const reading = this.#readAll(reads);
    const tellFailure = (error: unknown) => isSameAccount() && this.notices.notifyError(error);
    // Nobody waits for these.
    this.#readAll([this.schedules.refreshScheduleList, () => this.devices.refreshDevices()]).catch(
      tellFailure,
    );
    if (isShown) reading.catch(tellFailure);
    else await reading.catch(() => undefined);
    await draft;
    if (!isSameAccount()) return;
    this.agents.draftsRead();
    await this.chats.begin({
      module: module ?? this.#stored.read("module"),
      chatId: chat,
      draftKey: (await draft) ?? undefined,
    });
    void this.#refusedMessages.takeBack();
    if (!isShown) await reading;
  }

  /** Whether the page has the workspace as it was last time, and needn't wait for the newest. */
  async #showKept(chatId: string | undefined, isSameAccount: () => boolean): Promise<boolean> {
    const { records, requests } = this;
    const askedAt = records.revision;
    const kept = await this.api?.cachedWorkspace?.(chatId).catch(() => undefined);
    if (!kept || !isSameAccount()) return false;
    this.settings.receive(kept.settings, { hasKey: kept.hasKey });
    this.projects.showKept(kept.projects);
    this.chatList.showKept(kept.chats);
    this.assistants.showKept(kept.personalBots);
    requests.reading(kept.chat.id)(kept.requests);
    records.receive(kept.chat, askedAt);
    return true;
  }

  /** Rejects when something can't be read now; it is read later. */
  async #readAll(reads: readonly (() => Promise<void>)[]): Promise<void> {
    const isSameAccount = this.#state.noteAccount();
    const readings = await Promise.allSettled(reads.map((read) => read()));
    const failed = readings.find((reading) => reading.status === "rejected");
    if (!failed || !isSameAccount()) return;
    const missing = reads.filter((_read, place) => readings[place]?.status === "rejected");
    void this.#readLater(missing, failed.reason);
    throw failed.reason;
  }

  /** In the end everything is there, and nobody needs to hear of the failure any more. */
  async #readLater(reads: readonly (() => Promise<void>)[], failure: unknown): Promise<void> {
    const isSameAccount = this.#state.noteAccount();
    await Promise.all(reads.map((read) => tryUntilDone(read, isSameAccount)));
    if (isSameAccount()) this.notices.clearError(failure);
  }

  #forgetAccount(): void {
    this.#state.changeAccount();
    this.#stored.account = undefined;
    this.#work.forgetAccount();
    this.settings.forgetAccount();
    this.syncHealth.forgetAccount();
    this.devices.forgetAccount();
    this.extensions.forgetAccount();
    this.drafts.forgetAccount();
    this.composer.forgetAccount(firstSnapshot(this.api, this.#stored));
    this.records.forgetAccount();
    this.chatList.forgetAccount();
    this.chats.forgetAccount();
    this.assistants.forgetAccount();
    this.projects.forgetAccount();
    this.agents.forgetAccount();
    this.requests.forgetAccount();
    this.canvas.forgetAccount();
    this.browser.forgetAccount();
    this.previews.forgetAccount();
    this.schedules.forgetAccount();
    this.#stops.forgetAccount();
    this.#outbox.forgetAccount();
    this.turns.forgetAccount();
  }
}

const usualClient: ClientProfile = { platform: "web", shell: "desktop", touch: false };

export const createWorkspaceController = (
  api: WorkspaceApi | undefined,
  options?: WorkspaceControllerOptions,
): WorkspaceController => new WorkspaceController(api, options);
