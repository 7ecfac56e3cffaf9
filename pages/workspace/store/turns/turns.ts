import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { QueuedMessage } from "@zundra/protocol/records/queue";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface TurnsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

export interface ReplayOptions {
  /** What becomes of the files that the turns changed. */
  restoreFiles?: "none" | "smart" | "force";
  /** The user knows of the conflicts. */
  skipCheck?: boolean;
}

/** Stopping, editing, repeating and marking turns. */
export class Turns {
  constructor(_options: TurnsOptions) {}

  readonly stopCurrent = async (): Promise<void> => {};
  /** Sends the draft into the running turn. */
  readonly steerCurrent = async (): Promise<void> => {};

  /** False keeps the editor and its text. */
  readonly editTurn = async (
    _turnId: string,
    _text: string,
    _attachments?: readonly ChatAttachment[],
    _options?: ReplayOptions,
  ): Promise<boolean> => false;
  readonly restoreTurn = async (_turnId: string, _options?: ReplayOptions): Promise<boolean> =>
    false;
  readonly regenerateTurn = async (_turnId: string, _options?: ReplayOptions): Promise<void> => {};
  readonly resolveRestoreConflict = async (
    _choice: "cancel" | "smart" | "force" | "none",
  ): Promise<boolean> => false;

  /** Takes a waiting message back into the composer. */
  readonly editQueuedMessage = async (_message: QueuedMessage): Promise<void> => {};

  /** The same emoji again takes it away. */
  readonly reactTurn = async (_turnId: string, _emoji: string | null): Promise<void> => {};
  readonly rateTurn = async (_turnId: string, _feedback: "up" | "down" | null): Promise<void> => {};
  readonly bookmarkTurn = async (_turnId: string, _bookmarked: boolean): Promise<void> => {};
  readonly pinTurn = async (_turnId: string, _pinned: boolean): Promise<void> => {};
}
