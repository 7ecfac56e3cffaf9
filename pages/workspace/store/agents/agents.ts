import type { Translate } from "@zundra/localization/strings";
import { isKnownAgent } from "@zundra/protocol/agents";
import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { Effort } from "@zundra/protocol/schemas";
import { normalizePermission } from "../../facts/models/model-catalog.ts";
import { availableModels } from "../../facts/models/models.ts";
import { chatOrConfig } from "../../facts/open-chat.ts";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { ComposerCapture, ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import { NewestRequest } from "../newest-request.ts";
import type { Notices } from "../notices.ts";
import type { WorkflowMode } from "../snapshot.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { Ui } from "../ui.ts";
import { refusesOffline } from "../projects/offline-project.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { AccountConnections } from "./account-connections.ts";
import { firstSelection, worksOnOwnAccount } from "./agent-choice.ts";
import { geminiAccessNotice } from "./gemini-access-notice.ts";
import { ModelEfforts } from "./model-efforts.ts";
import { NativeModels } from "./native-models.ts";
import { RuntimePreparations } from "./runtime-preparations.ts";

export type { AccountAgent } from "./account-connections.ts";

export interface AgentsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError" | "friendlyError">;
  ui: Pick<Ui, "setUi">;
  composer: Composer;
  chatList: Pick<ChatList, "updateChatMetadata">;
  refreshSettings: () => Promise<void>;
}

/** Who answers: agent, model and effort, how the agent is prepared and signed in. */
export class Agents {
  readonly #options: AgentsOptions;
  readonly #efforts: ModelEfforts;
  readonly #models: NativeModels;
  readonly #preparations: RuntimePreparations;
  readonly #connections: AccountConnections;
  readonly #choices = new NewestRequest();
  readonly #permissions = new NewestRequest();
  /** A new chat whose agent had no model yet. */
  #withoutModel: ComposerSession | undefined;

  readonly prepareAgent: RuntimePreparations["prepareAgent"];
  readonly cancelPreparation: RuntimePreparations["cancelPreparation"];
  readonly preparationProgressed: RuntimePreparations["progressed"];
  readonly refreshNativeModels: NativeModels["refresh"];
  readonly connectNativeAccount: AccountConnections["connectNativeAccount"];
  readonly cancelAccountConnection: AccountConnections["cancelAccountConnection"];

  constructor(options: AgentsOptions) {
    this.#options = options;
    this.#efforts = new ModelEfforts(options.stored);
    this.#models = new NativeModels({ ...options, onModels: () => this.#chooseFirstModel() });
    const preparations = (this.#preparations = new RuntimePreparations(options));
    this.#connections = new AccountConnections({ ...options, preparations });
    this.prepareAgent = preparations.prepareAgent;
    this.cancelPreparation = preparations.cancelPreparation;
    this.preparationProgressed = preparations.progressed;
    this.refreshNativeModels = this.#models.refresh;
    this.connectNativeAccount = this.#connections.connectNativeAccount;
    this.cancelAccountConnection = this.#connections.cancelAccountConnection;
  }

  /** A workflow and the planning of one exclude each other. */
  readonly setWorkflowMode = (workflowMode: WorkflowMode | null): void => {
    const { state } = this.#options;
    if (workflowMode !== null && refusesOffline(this.#options)) return;
    const snapshot = state.getSnapshot();
    const leavesPlan = workflowMode !== null && chatOrConfig(snapshot).executionMode === "plan";
    if (snapshot.workflowMode !== workflowMode) state.commit({ workflowMode });
    if (leavesPlan) void this.changeChat({ executionMode: "default" });
  };

  /** Changes the open chat, or what the next one begins with. A failure is told. */
  readonly changeChat = async (
    changes: ChatChanges,
    capture: ComposerCapture = this.#options.composer.capture(),
  ): Promise<void> => {
    const { state, stored, composer, chatList } = this.#options;
    const { session, selected } = capture;
    const before = selected === null ? session.config : this.#chatOf(capture);
    const { model, permission, executionMode } = changes;
    if (model && this.#withoutModel === session) this.#withoutModel = undefined;
    const agent = changes.agent ?? session.agent;
    const effort =
      changes.effort ?? (model && this.#efforts.effortFor(state.getSnapshot(), model, agent));
    const complete: ChatChanges = {
      ...changes,
      ...(model && selected !== null && { agent }),
      ...(effort && { effort }),
    };

    if (executionMode === "plan") composer.change(session, { workflowMode: null });
    const isLastChoice = permission ? this.#permissions.begin() : () => false;
    const isSameAccount = state.noteAccount();
    if (selected !== null) {
      try {
        await chatList.updateChatMetadata(selected, complete);
      } catch {
        // Whoever writes tells of it, and takes it back.
        return;
      }
    }
    const now = { model: model ?? before?.model, effort: effort || before?.effort };
    if (!isSameAccount()) return;
    if (selected === null || permission) this.#changeConfig(session, complete, selected === null);
    // What was refused for one chat is nothing for the next ones, either.
    if (permission && isLastChoice()) {
      stored.save("permission", permission);
      composer.setNewPermission(permission);
    }
    if (model || effort) this.#efforts.remember(agent, before ?? {}, now);
  };

  /** The effort with which the user last chose the model. */
  readonly manualModelEffort = (
    model: string,
    agent: ChatAgent = this.#options.state.getSnapshot().agent,
  ): Effort => this.#efforts.manualEffortFor(this.#options.state.getSnapshot(), model, agent);

  readonly setAgent = async (agent: ChatAgent): Promise<void> => {
    const { state, composer, notices } = this.#options;
    const snapshot = state.getSnapshot();
    if (!isKnownAgent(agent) || snapshot.busy) return;
    this.#withoutModel = undefined;
    const isNewest = this.#choices.begin();
    const capture = composer.capture();
    const isWanted = () => isNewest() && composer.isCurrent(capture);
    try {
      await this.#readModels(agent);
      if (isWanted()) await this.#choose(agent, capture);
    } catch (error) {
      if (isWanted()) notices.notifyError(error);
    }
  };

  /** Leads to where the user can pay for Gemini, or says what is missing. */
  readonly openGeminiAccess = ({ fromSendAttempt = false } = {}): void => {
    const { api, state, translate, ui } = this.#options;
    const notice = geminiAccessNotice(state.getSnapshot(), translate, fromSendAttempt);
    if (notice !== undefined) state.commit({ notice });
    // Who wants to send, and has no other way, can paste the key at once.
    const isKeyWanted = fromSendAttempt && !api?.googleAccount?.connect;
    const settingsSection = isKeyWanted ? "custom-api-key" : null;
    ui.setUi({ settingsOpen: true, settingsTab: "account", settingsSection });
  };

  readonly accountUpdated = (event: Extract<WorkbenchEvent, { type: "account-updated" }>): void => {
    this.#connections.accountUpdated(event);
    this.refreshNativeModels().catch(() => undefined);
  };

  /** What the user last chose holds for new chats in every window. */
  readonly followOtherWindows = (): (() => void) =>
    this.#options.stored.onChange(["permission"], () => this.draftsRead());

  /** What was begun before the user last chose a permission has that one, too. */
  draftsRead(): void {
    const { stored, composer } = this.#options;
    const permission = stored.read("permission");
    if (permission !== undefined) composer.setNewPermission(normalizePermission(permission));
  }

  forgetAccount(): void {
    this.#withoutModel = undefined;
    this.#choices.overtake();
    this.#preparations.forgetAccount();
    this.#connections.forgetAccount();
  }

  #chatOf({ selected }: Pick<ComposerCapture, "selected">) {
    const { chat, chats } = this.#options.state.getSnapshot();
    return chat?.id === selected ? chat : chats.find(({ id }) => id === selected);
  }

  /** Of an open chat only what counts for the next one, too. */
  #changeConfig(session: ComposerSession, changes: ChatChanges, isNew: boolean): void {
    const { composer } = this.#options;
    const { agent, customAgent, permission, model, effort, executionMode, scope, cwd } = changes;
    const own = { model, effort, permission, executionMode, scope, cwd };
    const given = isNew ? own : { permission };
    const known = Object.entries(given).filter(([, value]) => value !== undefined);
    const config = { ...session.config, ...Object.fromEntries(known) };
    if (isNew && customAgent !== undefined) config.customAgent = customAgent || undefined;
    composer.change(session, { config, ...(isNew && agent && { agent }) });
  }

  /** The user only waits for the agent's models when there are none to choose from. */
  async #readModels(agent: ChatAgent): Promise<void> {
    const snapshot = this.#options.state.getSnapshot();
    const hasOwnModels = Boolean(snapshot.settings.agentModels?.[agent]?.length);
    if (!worksOnOwnAccount(snapshot, agent) || hasOwnModels) return;
    const reading = this.#models.read(agent);
    if (availableModels({ ...snapshot, agent }).length === 0) await reading;
    else reading.catch(() => undefined);
  }

  async #choose(agent: ChatAgent, { session, selected }: ComposerCapture): Promise<void> {
    const { state, translate, notices, ui, composer, chatList } = this.#options;
    const selection = firstSelection(state.getSnapshot(), agent);
    if (selection && selected !== null) {
      const changes = { agent, ...selection };
      // Whoever writes tells of a failure, and takes it back.
      await chatList.updateChatMetadata(selected, changes).catch(() => undefined);
    } else if (selection) {
      composer.change(session, { agent, config: { ...session.config, ...selection } });
    } else if (selected !== null) {
      ui.setUi({ settingsOpen: true, settingsTab: "models", settingsSection: "agentAccounts" });
      notices.setNotice(translate("feedback.modelUnavailable.body"));
    } else {
      this.#withoutModel = session;
      composer.change(session, { agent });
    }
  }

  #chooseFirstModel(): void {
    const { state, composer } = this.#options;
    const { session } = composer;
    if (this.#withoutModel !== session || session.selected !== null) return;
    const selection = firstSelection(state.getSnapshot(), session.agent);
    if (!selection) return;
    this.#withoutModel = undefined;
    composer.change(session, { config: { ...session.config, ...selection } });
  }
}
