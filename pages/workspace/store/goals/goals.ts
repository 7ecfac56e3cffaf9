import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface GoalsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

/** What a chat works towards, turn after turn. */
export class Goals {
  constructor(_options: GoalsOptions) {}

  /** False when it didn't begin; the composer then keeps the text. */
  readonly startGoal = async (
    _objective: string,
    _criteria?: string,
    _maxIterations?: number,
  ): Promise<boolean> => false;
  readonly pauseGoal = async (): Promise<void> => {};
  readonly resumeGoal = async (): Promise<void> => {};
  readonly stopGoal = async (): Promise<void> => {};
  readonly dismissGoal = async (): Promise<void> => {};
}
