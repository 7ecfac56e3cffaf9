import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface RequestsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

/** Approvals and questions that wait for the user. */
export class Requests {
  constructor(_options: RequestsOptions) {}

  /** Takes the requests of a chat that was read. */
  readonly receive = (_chatId: string, _requests: readonly PendingRequest[]): void => {};

  /** Rejects when the answer didn't arrive; the request then stays. So with `declineRequest`. */
  readonly answerRequest = async (_requestId: string, _answer: RequestAnswer): Promise<void> => {};
  readonly declineRequest = async (
    _request: Pick<PendingRequest, "id" | "chatId" | "method">,
  ): Promise<void> => {};
}
