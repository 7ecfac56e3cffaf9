import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface SendingOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

/** Turns what the composer holds into work. */
export class Sending {
  constructor(_options: SendingOptions) {}

  /** What can't be sent comes back into the composer, and the user hears why. */
  readonly send = async (): Promise<void> => {};

  /** False when the text is no command for the program, and goes to the agent. May reject. */
  readonly runSlashCommand = async (_text: string): Promise<boolean> => false;

  readonly approveAndExecutePlan = async (): Promise<void> => {};
  readonly resendAssistantTurn = async (_turnId: string): Promise<void> => {};
  readonly startImageDraft = async (): Promise<void> => {};
  readonly continueInNewChat = (_text: string): void => {};
}
