import type { Translate } from "@zundra/localization/strings";
import { Account } from "./account.ts";
import { chatSelectionRule } from "./chat-selection.ts";
import type { ClientProfile } from "./client-profile.ts";
import { ComposerWork } from "./composer-work.ts";
import { firstSnapshot } from "./first-snapshot.ts";
import { listen } from "./listening.ts";
import { Notices } from "./notices.ts";
import { reportActivity } from "./page-activity.ts";
import { Settings } from "./settings.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import { type BootOptions, StartUp } from "./start-up.ts";
import { type SettingsStorage, StoredSettings } from "./stored-settings.ts";
import { Ui } from "./ui.ts";
import type { WorkspaceApi } from "./workspace-api.ts";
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
 * A new family has its first fields in `first-snapshot.ts`, what it hears in `listening.ts`, what it
 * loads in `#loadWorkspace`, and what it forgets in `#forgetAccount`. What must hold after every
 * commit it says with `state.addRule`. Still to come, each in a file of its own:
 *
 * - `chatList`: the lists of chats, projects and devices, what is unread, previews, pins, metadata
 * - `chats`: selecting, making and deleting chats, the events of the workbench, navigation
 * - `drafts`: composer sessions, what they hold, saving and restoring it; `attachments`
 * - `sending`: sending and slash commands; `turns`: editing, repeating, stopping and marking turns
 * - `agents`: agent, model and effort, preparing an agent, its own account
 * - `requests`: approvals, questions and handovers, and where notifications lead
 * - `canvas`: what is open beside the chat, how wide, and the previews of projects
 * - `projects`, `schedules`, `goals`, `sideQuestions`, `assistants`, `sync`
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
  readonly ui: Ui;

  readonly #stored: StoredSettings;
  readonly #state: WorkspaceState;
  readonly #work: ComposerWork;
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

    state.addRule(chatSelectionRule);
    this.#work = new ComposerWork(state);
    this.notices = new Notices(state, translate);
    this.setNotice = this.notices.setNotice;
    reportActivity({ api, state, work: this.#work });

    const { notifyError } = this.notices;
    this.account = new Account({ api, state, notifyError });
    this.settings = new Settings(state, api);
    this.ui = new Ui(state, stored);

    const startUp = new StartUp({
      api,
      state,
      notifyError,
      listen: () => {
        const { settings, ui, notices } = this;
        if (api) this.#subscriptions = listen(api, { state, startUp, settings, ui, notices });
      },
      loadWorkspace: (asked) => this.#loadWorkspace(asked),
      firstSnapshot: () => firstSnapshot(api, stored),
      forgetAccount: () => this.#forgetAccount(),
    });
    this.boot = startUp.boot;
  }

  /** Ends all that the page has under way. The last snapshot stays. */
  readonly destroy = (): void => {
    this.notices.stop();
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    this.#state.close();
    this.api?.dispose?.();
  };

  async #loadWorkspace({ module = this.#stored.read("module") }: BootOptions): Promise<void> {
    this.#state.commit({ module: module === "code" ? "code" : "work" });
    await this.settings.refreshSettings();
  }

  #forgetAccount(): void {
    this.#work.forgetAccount();
    this.settings.forgetAccount();
  }
}

const usualClient: ClientProfile = { platform: "web", shell: "desktop", touch: false };

export const createWorkspaceController = (
  api: WorkspaceApi | undefined,
  options?: WorkspaceControllerOptions,
): WorkspaceController => new WorkspaceController(api, options);
