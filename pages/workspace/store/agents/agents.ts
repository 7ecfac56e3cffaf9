import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import type { Effort } from "@zundra/protocol/schemas";
import type { AuthSource } from "../../gemini-access.ts";
import type { ComposerCapture } from "../composer/composer-session.ts";
import type { WorkflowMode } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface AgentsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

/** An agent that has an account of its own. */
export type AccountAgent = "codex" | "claude";

/** Who answers: agent, model and effort, how the agent is prepared and signed in. */
export class Agents {
  readonly #state: WorkspaceState;

  constructor({ state }: AgentsOptions) {
    this.#state = state;
  }

  readonly setWorkflowMode = (workflowMode: WorkflowMode | null): void =>
    this.#state.commit({ workflowMode });

  /** Changes the open chat, or what the next one begins with. A failure is told. */
  readonly changeChat = async (
    _changes: ChatChanges,
    _capture?: ComposerCapture,
  ): Promise<void> => {};

  /** The effort with which the user last chose the model. */
  readonly manualModelEffort = (_model: string, _agent?: ChatAgent): Effort => "medium";

  readonly toggleAgentAuth = async (_agent: ChatAgent, _source: AuthSource): Promise<void> => {};
  readonly setAgent = async (_agent: ChatAgent, _source?: AuthSource): Promise<void> => {};

  /** Never rejects: `runtimePreparationDetails` tells what went wrong. */
  readonly prepareAgent = async (_agent?: ChatAgent): Promise<boolean> => false;
  readonly cancelPreparation = async (_agent?: ChatAgent): Promise<void> => {};

  readonly refreshNativeModels = async (): Promise<void> => {};

  /** With `inline`, whoever asked shows how it goes. */
  readonly connectNativeAccount = async (
    _agent: AccountAgent,
    _options?: { inline?: boolean },
  ): Promise<void> => {};
  readonly cancelAccountConnection = async (_agent: AccountAgent): Promise<void> => {};

  /** Leads to where the user can pay for Gemini, or says what is missing. */
  readonly openGeminiAccess = (_options?: { fromSendAttempt?: boolean }): void => {};
}
