import type { ChatAgent } from "@zundra/protocol/records/choices";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { errorMessageText, parseErrorMarker } from "../../facts/errors/error-markers.ts";
import type { Notices } from "../notices.ts";
import type { RuntimePreparation } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface RuntimePreparationsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  notices: Pick<Notices, "friendlyError" | "notifyError">;
  refreshSettings: () => Promise<void>;
}

/** Gets the agents' programs ready, and shows how far they have come. */
export class RuntimePreparations {
  readonly #options: RuntimePreparationsOptions;
  /** What still comes of these is of no interest, unless they are ready after all. */
  readonly #cancelled = new Set<string>();

  constructor(options: RuntimePreparationsOptions) {
    this.#options = options;
  }

  /** Never rejects: `runtimePreparationDetails` tells what went wrong. */
  readonly prepareAgent = async (
    agent: ChatAgent = this.#options.state.getSnapshot().agent,
  ): Promise<boolean> => {
    const { api, state, notices, refreshSettings } = this.#options;
    const prepare = api?.agents?.prepare;
    if (!prepare) return false;
    const isSameAccount = state.noteAccount();
    this.#cancelled.delete(agent);
    this.#show(agent, { phase: "preparing" });
    const isStillWanted = () => isSameAccount() && !this.#cancelled.has(agent);
    try {
      await prepare(agent);
      await refreshSettings();
      if (isStillWanted()) this.#show(agent, { phase: "ready" });
      return isStillWanted();
    } catch (error) {
      if (isStillWanted()) {
        // What no kind of failure tells, the program tells itself: that the disk is full, for example.
        const said = errorMessageText(error);
        const isKnown = said.startsWith("[zundra:") || parseErrorMarker(error) !== "general";
        const text = isKnown ? notices.friendlyError(error) : said;
        this.#show(agent, { phase: "failed", error: text });
      }
      return false;
    }
  };

  readonly cancelPreparation = async (
    agent: ChatAgent = this.#options.state.getSnapshot().agent,
  ): Promise<void> => {
    const { api, state, notices } = this.#options;
    const isSameAccount = state.noteAccount();
    this.#cancelled.add(agent);
    try {
      await api?.agents?.cancelPreparation?.(agent);
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
    }
    if (isSameAccount()) this.#show(agent, { phase: "cancelled" });
  };

  readonly progressed = (event: Extract<WorkbenchEvent, { type: "runtime-preparation" }>): void => {
    const { type: _type, agent, ...progress } = event;
    if (progress.phase === "ready") void this.#becomeReady(agent, progress);
    else if (!this.#cancelled.has(agent)) this.#show(agent, progress);
  };

  /** Until the settings know of it too, it would look as if the agent still had to be prepared. */
  async #becomeReady(agent: string, progress: RuntimePreparation): Promise<void> {
    const isSameAccount = this.#options.state.noteAccount();
    await this.#options.refreshSettings().catch(() => undefined);
    if (isSameAccount()) this.#show(agent, progress);
  }

  forgetAccount(): void {
    this.#cancelled.clear();
  }

  #show(agent: string, preparation: RuntimePreparation): void {
    const { state } = this.#options;
    const { runtimePreparations, runtimePreparationDetails } = state.getSnapshot();
    state.commit({
      runtimePreparations: { ...runtimePreparations, [agent]: preparation.phase },
      runtimePreparationDetails: { ...runtimePreparationDetails, [agent]: preparation },
    });
  }
}
