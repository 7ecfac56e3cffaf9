import type { SideQuestion } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface SideQuestionsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

export interface AskOptions {
  followUp?: boolean;
  sideQuestionId?: string;
  /** The empty tab in which it was asked. */
  draftTabId?: string;
}

/** Short exchanges beside a chat. */
export class SideQuestions {
  constructor(_options: SideQuestionsOptions) {}

  /** False when it wasn't asked. */
  readonly askSideQuestion = async (_text: string, _options?: AskOptions): Promise<boolean> =>
    false;
  readonly startNewSideChat = (): void => {};
  /** `step`: from the one that is shown. */
  readonly showSideQuestion = (_step?: number): void => {};
  readonly closeSideQuestion = (): void => {};
  readonly deleteSideQuestion = (): void => {};
  readonly stopSideQuestion = async (_id?: string): Promise<void> => {};
  readonly findSideQuestion = (_id: string): SideQuestion | undefined => undefined;
  readonly promoteSideQuestionToChat = (): void => {};
}
