import type { AgentModel } from "@zundra/protocol/records/agents";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import { agentSignedIn } from "../../facts/models/gemini-access.ts";
import { NewestRequest } from "../newest-request.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

const ownAgents = ["codex", "claude"] as const;

export interface NativeModelsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  /** There may be models now for an agent that had none. */
  onModels: () => void;
}

/** The models that agents have on accounts of their own, as the agents list them. */
export class NativeModels {
  readonly #options: NativeModelsOptions;
  readonly #reads = new NewestRequest();

  constructor(options: NativeModelsOptions) {
    this.#options = options;
    options.state.addRule({
      act: (now, before) => {
        const { agents } = now.settings;
        if (!agents || agents === before.settings.agents) return;
        const isNews = ownAgents.some((agent) => {
          const isReady = agentSignedIn(now, agent);
          const hasModels = Boolean(now.settings.agentModels?.[agent]?.length);
          return isReady !== agentSignedIn(before, agent) || (isReady && !hasModels);
        });
        if (isNews) this.refresh().catch(() => undefined);
      },
    });
  }

  /** Rejects with the first failure, after what could be read has been taken. */
  readonly refresh = async (): Promise<void> => {
    const { api, state, onModels } = this.#options;
    const models = api?.agents?.models;
    if (!models) return;
    const isNewest = this.#reads.begin();
    const isSameAccount = state.noteAccount();
    const readings = await Promise.allSettled(
      ownAgents.map(async (agent) =>
        agentSignedIn(state.getSnapshot(), agent) ? models(agent) : [],
      ),
    );
    if (!isNewest() || !isSameAccount()) return;
    const lists = readings.map((reading, place): [string, readonly AgentModel[]] => [
      ownAgents[place] ?? "",
      reading.status === "fulfilled" ? reading.value : [],
    ]);
    this.#take(Object.fromEntries(lists));
    onModels();
    const failed = readings.find(({ status }) => status === "rejected");
    if (failed?.status === "rejected") throw failed.reason;
  };

  /** Reads the list of one agent. */
  readonly read = async (agent: ChatAgent): Promise<void> => {
    const { api, state } = this.#options;
    const isSameAccount = state.noteAccount();
    const models = (await api?.agents?.models?.(agent)) ?? [];
    if (isSameAccount() && models.length > 0) this.#take({ [agent]: models });
  };

  #take(lists: Readonly<Record<string, readonly AgentModel[]>>): void {
    const { state } = this.#options;
    const { settings } = state.getSnapshot();
    state.commit({
      settings: { ...settings, agentModels: { ...settings.agentModels, ...lists } },
    });
  }
}
